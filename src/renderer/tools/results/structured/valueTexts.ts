import { isPlainObject } from "@korvane/protocol";
import { textOf } from "../../../chat/runtime/tools/toolArguments.ts";

export const isScalar = (value: unknown) => value === null || typeof value !== "object";

/** All of a value: what a table filters and sorts by. */
export function cellText(value: unknown): string {
  return value === undefined || value === null ? "—" : textOf(value);
}

/** A value on one line. */
export function shortText(value: unknown): string {
  if (Array.isArray(value)) return value.every(isScalar) ? value.map(cellText).join(" · ") : `${value.length} 项`;
  return isPlainObject(value) ? `${Object.keys(value).length} 个字段` : cellText(value);
}
