// For answers whose every field is optional, and may come under one of several names.
import { isPlainObject } from "@korvane/protocol";

export type LooseRecord = Record<string, unknown>;

/** The first of the values that is an object, else an empty one. */
export function asRecord(...values: unknown[]): LooseRecord {
  return values.find(isPlainObject) ?? {};
}

/** No items for anything but a list. */
export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The objects of a list; none for anything else. */
export function recordsIn(list: unknown): LooseRecord[] {
  return asList(list).filter(isPlainObject);
}

/** The first text under these keys that isn't blank, trimmed. */
export function firstText(record: unknown, ...keys: string[]): string | undefined {
  return firstExactText(record, ...keys)?.trim();
}

/** Like `firstText`, for a password or a cookie: its blanks are part of it. */
export function firstExactText(record: unknown, ...keys: string[]): string | undefined {
  const fields = asRecord(record);
  return keys.map((key) => fields[key]).find((value): value is string => typeof value === "string" && !!value.trim());
}

export function firstNumber(record: unknown, ...keys: string[]): number | undefined {
  const fields = asRecord(record);
  return keys.map((key) => fields[key]).find((value): value is number => Number.isFinite(value));
}
