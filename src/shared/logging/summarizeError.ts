export interface ErrorSummary {
  errorName: string;
  errorCode: string | null;
  causeCode: string | null;
}

const NAME = /^[A-Za-z][A-Za-z0-9]{0,63}$/;
const CODE = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;
const MAX_CAUSES = 5;

/** What may be logged of an error whose message could hold an address, a path or a secret. */
export function summarizeError(value: unknown): ErrorSummary {
  const causeCodes = causesOf(value).map(codeOf);
  return { errorName: nameOf(value), errorCode: codeOf(value), causeCode: causeCodes.findLast(Boolean) ?? null };
}

/** The nearest causes behind a value, the direct one first. */
export function causesOf(value: unknown): unknown[] {
  const chain = [value];
  while (chain.length <= MAX_CAUSES) {
    const cause = fieldOf(chain.at(-1), "cause");
    if (cause === undefined || chain.includes(cause)) break;
    chain.push(cause);
  }
  return chain.slice(1);
}

function nameOf(value: unknown): string {
  if (!(value instanceof Error)) return "UnknownError";
  return NAME.test(value.name) ? value.name : "Error";
}

function codeOf(value: unknown): string | null {
  const code = fieldOf(value, "code");
  return typeof code === "string" && CODE.test(code) ? code.toUpperCase() : null;
}

function fieldOf(value: unknown, key: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, key) : undefined;
}
