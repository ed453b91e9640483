/*
 * Pins down the behavior of the checking helpers that the schemas build on: what happens to
 * unknown keys, which date-times pass, which alternative wins and how a failure reads.
 */
import { expect, test } from "vitest";
import { check, checked, dateTime, keepingRecord, nonBlankText, oneOf, openRecord, strictRecord } from "./checkKit.ts";
import * as z from "./z.ts";

test("the three kinds of record differ in what happens to an unknown key", () => {
  const given = { name: " Acme ", extra: 1 };
  // Uses check, which returns the failure, where checked would throw.
  expect(check(strictRecord({ name: nonBlankText }), given).ok).toBe(false);
  expect(checked(openRecord({ name: nonBlankText }), given)).toEqual({ name: "Acme" });
  expect(checked(keepingRecord({ name: nonBlankText }), given)).toEqual({ name: "Acme", extra: 1 });
});

test.each([
  ["2025-06-02T08:00:00Z", true],
  ["2025-06-02T08:00:00.123Z", true],
  ["2025-06-02T08:00:00+00:00", false],
  ["2025-06-02T08:00:00", false],
  ["2025-02-30T08:00:00Z", false],
])("%s is a date-time: %s", (text, ok) => {
  expect(check(dateTime, text).ok).toBe(ok);
});

test("the first alternative that passes gives the value", () => {
  expect(checked(oneOf([nonBlankText, z.string()]), " a ")).toBe("a");
  // A lone space is trimmed to nothing and fails the first alternative, so the second returns it
  // untouched.
  expect(checked(oneOf([nonBlankText, z.string()]), " ")).toBe(" ");
});

test("a failure names the path and the exact message", () => {
  // The 1 passes and the 0 at index 1 fails, hence the path items.1.
  const record = strictRecord({ items: z.array(z.number().refine((count) => count > 0, "must be positive")) });
  expect(() => checked(record, { items: [1, 0] })).toThrow(
    expect.objectContaining({
      code: "SCHEMA_PARSE_FAILED",
      message: "items.1: must be positive",
      issues: [{ path: ["items", 1], message: "must be positive" }],
    }),
  );
});
