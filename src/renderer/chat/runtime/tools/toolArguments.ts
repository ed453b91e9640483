import { isPlainObject } from "@korvane/protocol";

export type ToolArguments = Readonly<Record<string, unknown>>;

/** Empty for anything but an object, as for arguments that are still streaming in. Some models encode them twice. */
export function parseToolArguments(text: string | undefined): ToolArguments {
  const parsed = parseJson(text);
  return fieldsOf(typeof parsed === "string" ? parseJson(parsed) : parsed);
}

/** Undefined for a text that isn't JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

export function asPlainObject(value: unknown): ToolArguments | undefined {
  return isPlainObject(value) ? value : undefined;
}

/** No fields for anything but an object. */
export function fieldsOf(value: unknown): ToolArguments {
  return asPlainObject(value) ?? {};
}

/** No items for anything but a list. */
export function itemsOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Empty for a missing value. `String` alone would throw on an object whose "toString" is data. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
