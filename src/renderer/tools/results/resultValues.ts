import type { LooseRecord } from "#shared/looseRecords.ts";

/** Nothing for anything but a text. */
export function asText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The texts of a list; none for anything else. */
export function textsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === "string") : [];
}

/** Every key that a row has, in the order in which they first appear. */
export function keysOfRows(rows: readonly LooseRecord[]): string[] {
  return [...new Set(rows.flatMap(Object.keys))];
}
