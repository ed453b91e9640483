import * as z from "zod";

// Pages forbid `new Function`, and merely probing for it raises a content-policy violation there.
if ("document" in globalThis) z.config({ jitless: true });

export type Check<Value = unknown> = z.ZodType<Value>;

export interface CheckIssue {
  path: (string | number)[];
  message: string;
}

export type CheckResult<Value> = { ok: true; value: Value } | { ok: false; issues: CheckIssue[] };

/** Fails on a key that it doesn't list. */
export const strictRecord = <Fields extends z.ZodRawShape>(fields: Fields) => z.strictObject(fields);
/** Drops the keys that it doesn't list. */
export const openRecord = <Fields extends z.ZodRawShape>(fields: Fields) => z.object(fields);
/** Keeps the keys that it doesn't list. */
export const keepingRecord = <Fields extends z.ZodRawShape>(fields: Fields) => z.looseObject(fields);

export const nonEmptyText = z.string().min(1);
/** Trimmed first; the trimmed text is the checked value. */
export const nonBlankText = z.string().trim().min(1);
/** ISO 8601 in UTC, ending in "Z", with or without fractions of a second. */
export const dateTime = z.iso.datetime();

export const nonNegativeInteger = z.int().min(0);
export const positiveInteger = z.int().min(1);
export const nonNegativeNumber = z.number().min(0);
/** Any values by text keys. */
export const anyFields = z.record(z.string(), z.unknown());

/** Alternatives told apart by the value of one field. */
export const taggedBy = z.discriminatedUnion;
/** Alternatives tried in order; the first that passes gives the value. */
export const oneOf = z.union;

/** Fails the record that a `superRefine` is looking at; the path starts at that record. */
export function addIssue(context: z.RefinementCtx, path: CheckIssue["path"], message: string): void {
  context.addIssue({ code: "custom", path, message });
}

/** Checks a value. Go on with the result's value, not the given one: it has the defaults, trimming and conversions. */
export function check<Value>(record: Check<Value>, given: unknown): CheckResult<Value> {
  const result = record.safeParse(given);
  if (result.success) return { ok: true, value: result.data };
  const issues = result.error.issues.map(({ path, message }) => ({
    path: path.map((key) => (typeof key === "number" ? key : String(key))),
    message,
  }));
  return { ok: false, issues };
}

/** The checked value, or a `CheckError`. */
export function checked<Value>(record: Check<Value>, given: unknown): Value {
  const result = check(record, given);
  if (!result.ok) throw new CheckError(result.issues);
  return result.value;
}

export class CheckError extends Error {
  override readonly name = "CheckError";
  readonly code = "SCHEMA_PARSE_FAILED";

  constructor(readonly issues: CheckIssue[]) {
    super(issues.map(({ path, message }) => (path.length > 0 ? `${path.join(".")}: ${message}` : message)).join("; "));
  }
}
