import type { ApprovalPreviewItem, ApprovalPreviewTarget } from "@korvane/protocol";
import { isEqual, uniqBy } from "es-toolkit";

export type PreviewItem = NonNullable<ApprovalPreviewTarget["targetItemList"]>[number];

/** One thing that a preview says about an object. */
export type PreviewField =
  | { kind: "value"; name: string; value: string; isRun?: boolean }
  | { kind: "files"; name: string; files: { name: string; path: string }[] }
  | { kind: "change"; name: string; before: string; after: string }
  /** `name` is "" for a table without one; `isNamedAbove` when the item's own value stands in the row above. */
  | { kind: "table"; name: string; isNamedAbove: boolean; columns: string[]; rows: string[][] };

export function saysSomething({ targetObj, targetItemList }: ApprovalPreviewTarget): boolean {
  return Boolean(targetObj || targetItemList?.length);
}

/** Keyed items first, ascending; ties and the others keep their order. */
export function orderBySortKey<Item>(items: readonly Item[], keyOf: (item: Item) => number | undefined): Item[] {
  const rank = (item: Item) => keyOf(item) ?? Number.MAX_VALUE;
  return items.toSorted((a, b) => rank(a) - rank(b));
}

export function previewFields(target: ApprovalPreviewTarget): PreviewField[] {
  const items = orderBySortKey(target.targetItemList ?? [], (item) => item.itemSort);
  const change = detectFieldChange(items);
  const placeOfChange = items.find((item) => change?.items.includes(item));
  const files = items.filter(({ type }) => type === "file");
  return items.flatMap((item): PreviewField[] => {
    if (item === files[0]) {
      const named = files.map(({ itemKey: path, itemValue: name }) => ({ name, path }));
      return [{ kind: "files", name: displayValue(item.itemName), files: named }];
    }
    if (files.includes(item)) return [];
    if (!change?.items.includes(item)) return fieldsOfItem(item);
    return item === placeOfChange ? [change.field] : [];
  });
}

/** What happens to every object, each thing once. Of one that isn't the same for all, only the name. */
export function commonFields(
  targets: readonly ApprovalPreviewTarget[],
): (PreviewField | { kind: "various"; name: string })[] {
  const [first = [], ...others] = targets.map(previewFields);
  const isCommon = (field: PreviewField) =>
    first.includes(field) && others.every((fields) => fields.some((other) => isEqual(other, field)));
  const common = first.filter(isCommon);
  const various = [first, ...others].flat().filter(({ name }) => !common.some((field) => field.name === name));
  return [...common, ...uniqBy(various, ({ name }) => name).map(({ name }) => ({ kind: "various" as const, name }))];
}

export function displayValue(text: string | undefined): string {
  return text?.trim() ? text : "-";
}

/** A changed field comes as three items: its name, its old value and its new one. */
function detectFieldChange(items: PreviewItem[]): { items: PreviewItem[]; field: PreviewField } | undefined {
  const [field, before, after] = ["field", "oldValue", "newValue"].map((key) =>
    items.find((item) => item.itemKey === key),
  );
  const name = field?.itemValue.trim();
  if (!field || !before || !after || !name || [field, before, after].some(hasDetails)) return undefined;
  return {
    items: [field, before, after],
    field: { kind: "change", name, before: displayValue(before.itemValue), after: displayValue(after.itemValue) },
  };
}

/** Nothing of them may be left out. */
const RUN = ["command", "expression"];

function fieldsOfItem(item: PreviewItem): PreviewField[] {
  const row: PreviewField = {
    kind: "value",
    name: displayValue(item.itemName),
    value: displayValue(item.itemValue),
    ...(RUN.includes(item.itemKey) && { isRun: true }),
  };
  if (!hasDetails(item)) return [row];
  const isNamedAbove = item.itemValue.trim() !== "";
  const table: PreviewField = {
    kind: "table",
    name: item.itemName.trim(),
    isNamedAbove,
    ...tabulate(item.itemValueDetails ?? []),
  };
  return isNamedAbove ? [row, table] : [table];
}

function hasDetails({ itemValueDetails }: PreviewItem): boolean {
  return itemValueDetails?.some((row) => row.length > 0) ?? false;
}

/** Rows may differ in their cells: the table has every column that any of them has. */
export function tabulate(details: ApprovalPreviewItem[][]): { columns: string[]; rows: string[][] } {
  const rows = details.map(cellsByColumn);
  const definitions = new Map<string, ApprovalPreviewItem>();
  for (const [column, cell] of rows.flatMap((row) => [...row])) {
    if (definitions.get(column)?.itemSort === undefined) definitions.set(column, cell);
  }
  const columns = orderBySortKey([...definitions], ([, cell]) => cell.itemSort);
  return {
    columns: columns.map(([, cell]) => displayValue(cell.itemName)),
    rows: rows.map((row) => columns.map(([column]) => displayValue(row.get(column)?.itemValue))),
  };
}

/** A key and name that a row has twice make two columns. */
function cellsByColumn(row: ApprovalPreviewItem[]): Map<string, ApprovalPreviewItem> {
  const cells = new Map<string, ApprovalPreviewItem>();
  for (const cell of row) {
    let column = JSON.stringify([cell.itemKey, cell.itemName]);
    while (cells.has(column)) column += "+";
    cells.set(column, cell);
  }
  return cells;
}
