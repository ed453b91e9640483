/*
 * Sends values through `encode` and `decode` and compares the copy with the original, then checks
 * how short the text stays and what is refused.
 */
import { expect, test } from "vitest";
import { decode, encode } from "./codec.ts";

const copy = (value: unknown) => decode(encode(value));

test.each<[string, unknown]>([
  ["what JSON lacks", [undefined, { gone: undefined }, Number.NaN, -0, Number.NEGATIVE_INFINITY, 2n ** 70n]],
  ["dates and nested collections", new Map<unknown, unknown>([[new Date(5), new Set([{ at: new Date(Number.NaN) }])]])],
  ["bytes of every padding", [0, 1, 2, 3].map((length) => new Uint8Array(length).fill(255))],
  ["other views and buffers", [new Float64Array([0, 1.5, 3]).subarray(1), new Uint8Array([1, 2]).buffer]],
  ["data that looks like our tags", { $shell: "Date", value: 5, inner: { $shell: "entries" } }],
  ["half a surrogate pair", "\ud83d"],
])("a copy keeps %s", (_what, value) => {
  // Strict equality also tells `{ gone: undefined }` from `{}` and one class from another, which
  // `toEqual` would let pass.
  expect(copy(value)).toStrictEqual(value);
});

test("a part of a buffer travels without the rest", () => {
  // Three bytes make four base64 characters, 38 with the tag around them; the whole buffer would
  // take over 13,000.
  expect(encode(Buffer.alloc(10_000).subarray(5, 8)).length).toBeLessThan(60);
});

test("an error keeps its class, name, stack and code", () => {
  const error = Object.assign(new RangeError("too far"), { code: "TOO_FAR" });
  expect(copy(error)).toBeInstanceOf(RangeError);
  expect(copy(error)).toMatchObject({ message: "too far", code: "TOO_FAR", stack: error.stack });
  // The codec's list has no class named AbortError, so the copy is a plain Error that bears the
  // name.
  expect(copy(new DOMException("stopped", "AbortError"))).toMatchObject({ name: "AbortError", message: "stopped" });
});

test("a key named __proto__ stays a key", () => {
  const hostile = '{"__proto__":{"admin":{"$shell":"bigint","value":"1"}}}';
  // The first goes through the list of entries that `encode` makes; the second reaches `decode` as
  // a bare key with a tagged value to revive.
  for (const result of [copy(JSON.parse(hostile)), decode(hostile)]) {
    expect(Object.getPrototypeOf(result)).toBe(Object.prototype);
    expect(Object.keys(Object(result))).toEqual(["__proto__"]);
  }
});

test("functions, promises and cycles are refused", () => {
  const cycle: unknown[] = [];
  cycle.push({ cycle });
  for (const value of [{ nested: [() => {}] }, Promise.resolve(), cycle]) {
    expect(() => encode(value)).toThrow("A message can't hold");
  }
});
