import { type Check, isPlainObject } from "@korvane/protocol";

/** Parameters or an answer. What the browser sends is never trusted by shape: whoever reads it checks it. */
export type CdpFields = Record<string, unknown>;

/** The value when it is an object, else an empty one. */
export function fieldsOf(value: unknown): CdpFields {
  return isPlainObject(value) ? value : {};
}

/** A record that fails its check counts as absent. */
export function readRecord<Value>(record: Check<Value>, value: unknown): Value | undefined {
  return record.safeParse(value).data;
}

/** The entries that pass the check; none when the value is no list. */
export function readRecords<Value>(record: Check<Value>, list: unknown): Value[] {
  return Array.isArray(list) ? list.flatMap((entry) => readRecord(record, entry) ?? []) : [];
}

export function requiredString(value: unknown, itemName: string): string {
  if (typeof value !== "string" || !value) throw new Error(`${itemName} missing`);
  return value;
}
