/*
 * Carries through JSON what JSON itself would lose or refuse. On the way out `pack` walks the
 * value and wraps each such part in an object whose tag names its kind; after parsing, `unpack`
 * walks from the inside out and hands each tagged object to `revive`. Both sides must agree on the
 * kinds and the shape of their values, so a new kind needs a case in each.
 */
import { fromBase64, toBase64 } from "./base64.ts";

/** The key under which a value that JSON lacks names its kind. */
const TAG = "$shell";

/**
 * The keys must be the names that `Object.prototype.toString` reports, since `pack` writes those
 * as the tag and `revive` looks them up here.
 */
const BYTE_VIEWS: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
  DataView,
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};
const ERROR_CLASSES = [EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError];
/**
 * Takes the place of a search for cycles: a cycle is refused once the walk gets deeper than this,
 * and so is other data nested that far. A Map uses up three levels: itself, its list and each
 * pair.
 */
const DEEPEST_NESTING = 1000;

type Fields = Record<string, unknown>;
type ErrorFields = { name: string; message: string; stack?: string; code?: unknown };

/**
 * Turns a message into one JSON text. It may hold plain data, bytes, Date, Map, Set, undefined, bigint and errors;
 * of any other object the own fields travel. Throws on a function, a symbol, a promise or a cycle.
 */
export function encode(value: unknown): string {
  return JSON.stringify(pack(value, 0));
}

/**
 * Where the tag's text occurs nowhere, there is nothing to revive and the walk is skipped. A
 * string that merely contains it costs a walk but changes nothing.
 */
export function decode(text: string): unknown {
  const parsed: unknown = JSON.parse(text);
  return text.includes(TAG) ? unpack(parsed) : parsed;
}

function tagged(kind: string, value?: unknown): Fields {
  return { [TAG]: kind, value };
}

function cannotCopy(what: string): Error {
  return Object.assign(new TypeError(`A message can't hold ${what}.`), { code: "MESSAGE_NOT_COPYABLE" });
}

function pack(value: unknown, depth: number): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      // JSON would write -0 as 0, and so would String, hence the literal. NaN and the infinities
      // would become null.
      if (Object.is(value, -0)) return tagged("number", "-0");
      return Number.isFinite(value) ? value : tagged("number", String(value));
    case "undefined":
      return tagged("undefined");
    case "bigint":
      return tagged("bigint", String(value));
    case "object":
      if (depth > DEEPEST_NESTING) throw cannotCopy("an object that contains itself");
      return value === null ? null : packObject(value, depth + 1);
    default:
      throw cannotCopy(`a ${typeof value}`);
  }
}

function packObject(value: object, depth: number): unknown {
  // Unlike map, Array.from visits holes too, so they arrive as undefined and not as null.
  if (Array.isArray(value)) return Array.from(value, (item) => pack(item, depth));
  // Unlike instanceof, this also knows objects of another realm.
  const kind = Object.prototype.toString.call(value).slice("[object ".length, -1);
  if (ArrayBuffer.isView(value)) {
    return tagged(kind, toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
  }
  switch (kind) {
    case "ArrayBuffer":
      return tagged(kind, toBase64(new Uint8Array(value as ArrayBuffer)));
    case "Date":
      // An invalid date gives NaN, which gets a tag of its own inside this one.
      return tagged(kind, pack(Number(value), depth));
    case "Map":
    case "Set":
      return tagged(kind, pack([...(value as Iterable<unknown>)], depth));
    case "Error":
    case "DOMException": {
      const { name, message, stack, code } = value as ErrorFields;
      return tagged("Error", pack({ name, message, stack, code }, depth));
    }
    case "Promise":
      throw cannotCopy("a promise");
    default:
      return packFields(value as Fields, depth);
  }
}

function packFields(fields: Fields, depth: number): unknown {
  // The first key would be read as our tag, and assigning the second would set a prototype.
  if (Object.hasOwn(fields, TAG) || Object.hasOwn(fields, "__proto__")) {
    // For example, `{ $shell: "Date", value: 5 }` travels as the pairs
    // `[["$shell","Date"],["value",5]]`, where the tag is mere text.
    return tagged("entries", pack(Object.entries(fields), depth));
  }
  const packed: Fields = {};
  for (const key of Object.keys(fields)) packed[key] = pack(fields[key], depth);
  return packed;
}

/** Works in place: the value is fresh from JSON.parse. */
function unpack(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(unpack);
  const fields = value as Fields;
  // The inner value is unpacked first, so that Map pairs and error fields are complete when
  // `revive` gets them.
  if (typeof fields[TAG] === "string") return revive(fields[TAG], unpack(fields.value));
  // JSON.parse has made even `__proto__` an own key, so this assignment overwrites that key and
  // sets no prototype.
  for (const key of Object.keys(fields)) fields[key] = unpack(fields[key]);
  return fields;
}

function revive(kind: string, value: unknown): unknown {
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(value);
    case "bigint":
      return BigInt(String(value));
    case "Date":
      return new Date(Number(value));
    case "Map":
      return new Map(value as [unknown, unknown][]);
    case "Set":
      return new Set(value as unknown[]);
    case "entries":
      return Object.fromEntries(value as [string, unknown][]);
    case "Error":
      return reviveError(value as ErrorFields);
    case "ArrayBuffer":
      return fromBase64(String(value)).buffer;
    default: {
      const View = Object.hasOwn(BYTE_VIEWS, kind) ? BYTE_VIEWS[kind] : undefined;
      if (!View) throw new TypeError(`A message holds a value of the unknown kind "${kind}".`);
      // The buffer holds just these bytes from 0 on, so wide elements line up: 16 bytes give a
      // Float64Array of 2.
      return new View(fromBase64(String(value)).buffer);
    }
  }
}

function reviveError({ name, message, stack, code }: ErrorFields): Error {
  const ErrorClass = ERROR_CLASSES.find((candidate) => candidate.name === name) ?? Error;
  const error = new ErrorClass(message);
  if (error.name !== name) error.name = name;
  // Replaces the stack made here, which would point to the decoding and not to where the error
  // arose.
  if (stack !== undefined) error.stack = stack;
  return code === undefined ? error : Object.assign(error, { code });
}
