/**
 * Gives the value that it accepts, and throws on any other. The watchdogs start while everything else does and stay all
 * day, so they do without the kit that checks our other records: it is ten times their own code.
 */
export type SmallCheck<Value> = (given: unknown) => Value;

export const text = accept((given) => typeof given === "string");
export const number = accept((given): given is number => Number.isFinite(given));
export const nonNegativeNumber = accept((given): given is number => Number.isFinite(given) && Number(given) >= 0);
export const positiveInteger = positiveIntegerUpTo(Number.MAX_SAFE_INTEGER);
const list = accept((given): given is unknown[] => Array.isArray(given));

export function positiveIntegerUpTo(limit: number): SmallCheck<number> {
  return accept((given): given is number => Number.isInteger(given) && Number(given) > 0 && Number(given) <= limit);
}

export function oneOf<const Value>(...values: Value[]): SmallCheck<Value> {
  return accept((given): given is Value => values.some((value) => value === given));
}

export function orNull<Value>(check: SmallCheck<Value>): SmallCheck<Value | null> {
  return (given) => (given === null ? null : check(given));
}

export function maybe<Value>(check: SmallCheck<Value>): SmallCheck<Value | undefined> {
  return (given) => (given === undefined ? undefined : check(given));
}

export function listOf<Item>(check: SmallCheck<Item>): SmallCheck<Item[]> {
  return (given) => list(given).map(check);
}

/** Drops the keys that it doesn't list. */
export function record<Fields extends object>(
  checks: {
    [Key in keyof Fields]-?: SmallCheck<Fields[Key]>;
  },
): SmallCheck<Fields> {
  return (given) => {
    const fields = Object(given);
    const checked = Object.entries<SmallCheck<unknown>>(checks).map(([key, check]) => [key, check(fields[key])]);
    return Object.fromEntries(checked.filter(([, value]) => value !== undefined));
  };
}

/** Nothing for what the check refuses. */
export function acceptedBy<Value>(check: SmallCheck<Value>, given: unknown): Value | undefined {
  try {
    return check(given);
  } catch {
    return undefined;
  }
}

function accept<Value>(fits: (given: unknown) => given is Value): SmallCheck<Value> {
  return (given) => {
    if (fits(given)) return given;
    throw new TypeError("A message to a watchdog holds an unexpected value.");
  };
}
