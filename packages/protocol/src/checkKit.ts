import * as z from "./z.ts";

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

/** Any text, null, or absent. */
export const maybeText = z.string().nullish();
/** Any text or null; the key must be there. */
export const textOrNull = z.string().nullable();

export const nonNegativeInteger = z.int().min(0);
export const positiveInteger = z.int().min(1);
export const nonNegativeNumber = z.number().min(0);
/** Any values by text keys. */
export const anyFields = z.record(z.string(), z.unknown());

/** Alternatives told apart by the value of one field. */
export const taggedBy = z.discriminatedUnion;
/** Alternatives tried in order; the first that passes gives the value. */
export const oneOf = z.union;

/** Fails the record that a rule is looking at; the path starts at that record. */
export type ReportIssue = (path: CheckIssue["path"], message: string) => void;

/** Adds rules that span fields. They run only once every field has passed its own check. */
export function withRules<Checked extends z.ZodType>(
  record: Checked,
  ...rules: ((value: z.output<Checked>, report: ReportIssue) => void)[]
): Checked {
  return record.check(({ value, issues }) => {
    if (issues.length > 0) return;
    const report: ReportIssue = (path, message) => issues.push({ code: "custom", input: value, path, message });
    for (const rule of rules) rule(value, report);
  });
}

/** The rule of a patch: some field besides `id` is given. Null counts as given. */
export function needsOneField(message: string) {
  return (patch: object, report: ReportIssue) => {
    if (Object.entries(patch).every(([key, value]) => key === "id" || value === undefined)) report([], message);
  };
}

/** The indexes of the items whose key an earlier item already had. */
export function repeatedIndexes<Item>(items: readonly Item[], keyOf: (item: Item) => string): number[] {
  const seen = new Set<string>();
  return items.flatMap((item, index) => {
    const key = keyOf(item);
    if (seen.has(key)) return index;
    seen.add(key);
    return [];
  });
}

/** Checks a value. Go on with the result's value, not the given one: it has the defaults, trimming and conversions. */
export function check<Value>(record: Check<Value>, given: unknown): CheckResult<Value> {
  const result = record.safeParse(given);
  if (result.success) return { ok: true, value: result.data };
  return { ok: false, issues: result.error.issues.flatMap((issue) => flattenIssue(issue, [])) };
}

/** "Invalid input" helps nobody: a failed choice is told by the issues of the alternative that came closest. */
function flattenIssue(issue: z.core.$ZodIssue, parent: CheckIssue["path"]): CheckIssue[] {
  const path = [...parent, ...issue.path.map((key) => (typeof key === "number" ? key : String(key)))];
  if (issue.code === "invalid_key") return issue.issues.flatMap((inner) => flattenIssue(inner, path));
  if (issue.code !== "invalid_union" || issue.errors.length === 0) return [{ path, message: issue.message }];
  return issue.errors
    .map((alternative) => alternative.flatMap((inner) => flattenIssue(inner, path)))
    .reduce((closest, issues) => (issues.length < closest.length ? issues : closest));
}

/** The checked value, or nothing. */
export function ifValid<Value>(record: Check<Value>, given: unknown): Value | undefined {
  const result = check(record, given);
  return result.ok ? result.value : undefined;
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

/** True for what JSON calls an object: not null and not a list. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
