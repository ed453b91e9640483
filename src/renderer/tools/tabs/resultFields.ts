/*
 * Turns what a result says about an object into fields of three kinds: a plain value, a change
 * from before to after, or a table. Older change details go through `fieldOfChange` directly.
 * Items go through `fieldsOfItems`, which joins up to one change and reads the other items singly,
 * as a table if their details give columns.
 */
import type { ApprovalPreviewItem, ApprovalPreviewTarget } from "@korvane/protocol";
import { firstExactText, type LooseRecord } from "#shared/looseRecords.ts";
import {
  displayValue,
  orderBySortKey,
  type PreviewItem,
  tabulate,
} from "../../chat/ui/thread/approvals/previewFields.ts";

/** One thing that a result says about an object. */
export type ResultField = { name?: string } & (
  | { kind: "value"; value?: string }
  | { kind: "change"; before: string; after: string }
  | { kind: "table"; columns: string[]; rows: string[][] }
);

/** `filedName` is how the records spell it. */
export function fieldOfChange(change: LooseRecord): ResultField {
  const name = firstExactText(change, "filedName");
  const [before, after] = [change.originValue, change.targetValue].map(displayText);
  // Null becomes "-", which is a text, so null and 5 make a change. An object has no text: {} and
  // false leave the plain value "false".
  return before && after ? { kind: "change", name, before, after } : { kind: "value", name, value: before ?? after };
}

/** Unlike in a preview, the last "field", "oldValue" and "newValue" count, and are joined even if they have details. */
export function fieldsOfItems({ targetItemList }: ApprovalPreviewTarget): ResultField[] {
  const items = orderBySortKey(targetItemList ?? [], (item) => item.itemSort);
  const joined = ["field", "oldValue", "newValue"].map((key) => items.findLast(({ itemKey }) => itemKey === key));
  const [field, before, after] = joined;
  // Without a name that isn't blank, or with one of the three missing, there is no change to join,
  // and each item stands for itself.
  if (!field?.itemValue.trim() || !before || !after) return items.map(fieldOfItem);

  const change = fieldOfChange({
    filedName: field.itemValue,
    originValue: before.itemValue,
    targetValue: after.itemValue,
  });
  // The change takes the place of whichever of the three comes first in sorted order; the other
  // two vanish from the list.
  const placeOfChange = items.find((item) => joined.includes(item));
  return items.flatMap((item) => {
    if (!joined.includes(item)) return fieldOfItem(item);
    return item === placeOfChange ? change : [];
  });
}

function fieldOfItem(item: PreviewItem): ResultField {
  const name = firstExactText(item, "itemName");
  const table = tabulate((item.itemValueDetails ?? []).map(lastCellOfEachColumn));
  if (table.columns.length > 0) return { kind: "table", name, ...table };
  return { kind: "value", name, value: displayValue(item.itemValue) };
}

/**
 * A map keeps the place of the first cell and the value of the last: a=1 and a=2 in one row leave
 * a=2. The key is JSON of both parts, so that "a" with "bc" can't be mistaken for "ab" with "c".
 */
function lastCellOfEachColumn(row: ApprovalPreviewItem[]): ApprovalPreviewItem[] {
  return [...new Map(row.map((cell) => [JSON.stringify([cell.itemKey, cell.itemName]), cell])).values()];
}

/**
 * Undefined means that there is nothing to show, as for objects, arrays and missing values.
 */
function displayText(value: unknown): string | undefined {
  if (value === null) return "-";
  return ["string", "number", "boolean"].includes(typeof value) ? displayValue(String(value)) : undefined;
}
