import { asRecord } from "#shared/looseRecords.ts";

export type ToolArguments = Readonly<Record<string, unknown>>;

/** Empty for anything but an object, as for arguments that are still streaming in. Some models encode them twice. */
export function parseToolArguments(text: string | undefined): ToolArguments {
  const parsed = parseJson(text);
  return asRecord(typeof parsed === "string" ? parseJson(parsed) : parsed);
}

/** Undefined for a text that isn't JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Empty for a missing value. `String` alone would throw on an object whose "toString" is data. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
