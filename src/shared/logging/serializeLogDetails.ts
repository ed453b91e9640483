import { summarizeError } from "./summarizeError.ts";

/** A copy that JSON can carry, with errors spelled out. Never throws. */
export function serializeLogDetails(value: unknown): unknown {
  const seen = new WeakSet<object>();
  try {
    const json: string | undefined = JSON.stringify(value, (_key, field: unknown) => {
      if (typeof field !== "object" || field === null) return field;
      if (seen.has(field)) return "[Circular]";
      seen.add(field);
      if (!(field instanceof Error)) return field;
      const { errorCode, causeCode } = summarizeError(field);
      return { name: field.name, message: field.message, stack: field.stack, errorCode, causeCode };
    });
    return json === undefined ? undefined : JSON.parse(json);
  } catch {
    return textFormOf(value);
  }
}

function textFormOf(value: unknown): string {
  try {
    return String(value);
  } catch {
    return "[Unprintable]";
  }
}
