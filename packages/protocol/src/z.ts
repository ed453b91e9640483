import * as zod from "zod";

export type * from "zod";

/*
 * Zod's builders, except that a record is built when a value is first checked against it: a process knows thousands
 * and needs a few dozen to start.
 */

// Pages forbid `new Function`, and merely probing for it raises a content-policy violation there.
if ("document" in globalThis) zod.config({ jitless: true });

/** What is known of a record before it is built. */
type Known = Record<PropertyKey, unknown>;
type Fields = Record<string, zod.ZodType>;

/** These give a further record, which can wait as well. Every other member needs the built one. */
const STEPS = new Set<PropertyKey>([
  ...["optional", "nullable", "nullish", "default", "catch", "transform", "pipe", "describe", "readonly"],
  ...["check", "refine", "superRefine", "min", "max", "length", "positive", "nonnegative", "int"],
  ...["trim", "regex", "startsWith", "exclude", "extract", "extend", "safeExtend", "omit", "pick", "partial"],
]);

const builders = new WeakMap<object, () => zod.ZodType>();

function later(build: () => zod.ZodType, known: Known = {}): zod.ZodType {
  let built: zod.ZodType | undefined;
  const get = () => {
    built ??= build();
    return built;
  };
  const record = new Proxy({} as zod.ZodType, {
    get(_, key) {
      if (Object.hasOwn(known, key)) return known[key];
      if (STEPS.has(key)) {
        return (...args: unknown[]) =>
          later(() => Reflect.get(get(), key)(...args.map(withBuilt)), knownAfter(key, args, known));
      }
      const value = Reflect.get(get(), key);
      if (typeof value !== "function") return value;
      // Kept, since events that stream in are checked thousands of times.
      known[key] = value.bind(get());
      return known[key];
    },
    has: (_, key) => key in get(),
    getPrototypeOf: () => Object.getPrototypeOf(get()),
  });
  builders.set(record, get);
  return record;
}

/** Fields stay known through the steps that records are put together with. */
function knownAfter(step: PropertyKey, [given]: unknown[], known: Known): Known {
  const change = FIELDS_AFTER[String(step)];
  if (!change || !("shape" in known)) return {};
  let shape: Fields | undefined;
  return {
    get shape() {
      shape ??= change(known.shape as Fields, given as Fields);
      return shape;
    },
  };
}

const same = (shape: Fields) => shape;
const extended = (shape: Fields, given: Fields) => ({ ...shape, ...given });
const FIELDS_AFTER: Record<string, (shape: Fields, given: Fields) => Fields> = {
  check: same,
  refine: same,
  superRefine: same,
  describe: same,
  extend: extended,
  safeExtend: extended,
  omit: (shape, given) => Object.fromEntries(Object.entries(shape).filter(([name]) => !(name in given))),
  pick: (shape, given) => Object.fromEntries(Object.entries(shape).filter(([name]) => name in given)),
  partial: (shape, given = shape) =>
    Object.fromEntries(Object.entries(shape).map(([name, field]) => [name, name in given ? field.optional() : field])),
};

/** Zod gets built records, also in lists and among fields. */
function withBuilt(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  const build = builders.get(value);
  if (build) return build();
  if (Array.isArray(value)) return value.map(withBuilt);
  if (Object.getPrototypeOf(value) !== Object.prototype) return value;
  const copy: Record<string, unknown> = {};
  for (const [key, { get, value: inner }] of Object.entries(Object.getOwnPropertyDescriptors(value))) {
    // A record that holds itself does so through a getter, which waits until that record is there.
    if (get) Object.defineProperty(copy, key, { get: () => withBuilt(get.call(value)), enumerable: true });
    else copy[key] = withBuilt(inner);
  }
  return copy;
}

// biome-ignore lint/suspicious/noExplicitAny: builders of every kind, whose own types hold outside.
function waiting<Build extends (...args: any[]) => zod.ZodType>(
  build: Build,
  know?: (...args: never[]) => Known,
): Build {
  const wait = (...args: never[]) => later(() => build(...args.map(withBuilt)), know?.(...args));
  return wait as Build;
}

const fieldsOf = (shape: Fields = {}) => ({ shape });
const choicesOf = (options: unknown) => (Array.isArray(options) ? { options } : {});

export const string = waiting(zod.string);
export const number = waiting(zod.number);
export const int = waiting(zod.int);
export const boolean = waiting(zod.boolean);
export const unknown = waiting(zod.unknown);
export const any = waiting(zod.any);
export const literal = waiting(zod.literal, (value) => (Array.isArray(value) ? {} : { value }));
export const url = waiting(zod.url);
export const uuid = waiting(zod.uuid);
export const iso = { date: waiting(zod.iso.date), datetime: waiting(zod.iso.datetime) };
export const coerce = { number: waiting(zod.coerce.number) };

export const object = waiting(zod.object, fieldsOf);
export const strictObject = waiting(zod.strictObject, fieldsOf);
export const looseObject = waiting(zod.looseObject, fieldsOf);
export const record = waiting(zod.record);
export const array = waiting(zod.array);
export const tuple = waiting(zod.tuple);
export const union = waiting(zod.union, choicesOf);
export const discriminatedUnion = waiting(zod.discriminatedUnion, (_: string, options) => choicesOf(options));
export const preprocess = waiting(zod.preprocess);

const nothing = waiting(zod.null);
const oneOfTexts = waiting(zod.enum, choicesOf);
const instanceOf = waiting(zod.instanceof);

export { instanceOf as instanceof, nothing as null, oneOfTexts as enum };

export const lazy: typeof zod.lazy = (get) => {
  const record = later(() => zod.lazy(() => withBuilt(get()) as ReturnType<typeof get>));
  return record as ReturnType<typeof zod.lazy<ReturnType<typeof get>>>;
};

export const toJSONSchema = ((record: zod.ZodType, ...options: []) =>
  zod.toJSONSchema(withBuilt(record) as zod.ZodType, ...options)) as typeof zod.toJSONSchema;
