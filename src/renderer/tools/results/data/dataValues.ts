/*
 * Turns loose values from the data service into table rows and short readable text.
 * formatDataValue and formatDataValues call each other for nested lists, passing the depth along
 * so that unnamed objects are not unfolded without end.
 */
import { isPlainObject } from "@korvane/protocol";
import { asList, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { textOf } from "../../../chat/runtime/tools/toolArguments.ts";

const dataFieldLabels = new Map([
  ["id", "标识"],
  ["labelCn", "名称"],
  ["labelEn", "英文名称"],
  ["table_id", "表标识"],
  ["businessMeaning", "业务含义"],
  ["description", "说明"],
  ["canExecute", "状态"],
  ["reason", "原因"],
  ["value", "值"],
  ["name", "名称"],
  ["type", "类型"],
  ["dataType", "数据类型"],
  ["nullable", "可为空"],
  ["marketplace", "站点"],
  ["asin", "ASIN"],
]);

export const dataFieldLabel = (field: string) => dataFieldLabels.get(field) ?? field;

/** A single object counts as one row. */
export function rowsOf(value: unknown): LooseRecord[] {
  return isPlainObject(value) ? [value] : recordsIn(value);
}

/** An object reads as its name or, without one, as its first fields. */
export function formatDataValue(value: unknown, depth = 0): string {
  if (Array.isArray(value)) return formatDataValues(value, depth + 1).join("、");
  if (!isPlainObject(value)) return textOf(value);
  const name = value.labelCn ?? value.label ?? value.name ?? value.value ?? value.id;
  if (name !== undefined) return formatDataValue(name, depth + 1);
  // An unnamed object this deep reads as empty and its field is left out: {a: {b: {c: "x"}}}
  // reaches the limit at b, which empties a and so the whole text.
  if (depth >= 2) return "";
  // Three fields are taken before empty ones are dropped, so fewer may show. {type: "x", size:
  // "L"} reads "类型: x · size: L".
  return Object.entries(value)
    .slice(0, 3)
    .flatMap(([field, member]) => {
      const text = formatDataValue(member, depth + 1);
      return text ? `${dataFieldLabel(field)}: ${text}` : [];
    })
    .join(" · ");
}

export function formatDataValues(list: unknown, depth = 0): string[] {
  return asList(list)
    .map((item) => formatDataValue(item, depth))
    .filter(Boolean);
}
