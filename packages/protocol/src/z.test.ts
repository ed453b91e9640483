/*
 * Checks that a record's fields can be listed without building it, and that this early knowledge
 * agrees with the built record. One field throws when it is built, so a build that comes too soon
 * fails the case. The last test covers records that refer to themselves.
 */
import { expect, test } from "vitest";
import * as z from "./z.ts";

/** Throws when it is built. */
const unbuildable = z.object({}).pick({ missing: true } as object);
const Base = z.object({ id: z.string(), state: z.enum(["on", "off"]), unbuildable });

// Partial calls optional on the unbuildable field too, which passes only because that step waits
// as well.
test.each<[string, { shape: object }, string[]]>([
  ["a record", Base, ["id", "state", "unbuildable"]],
  ["extend", Base.extend({ name: z.string() }), ["id", "state", "unbuildable", "name"]],
  ["omit", Base.omit({ id: true }), ["state", "unbuildable"]],
  ["pick", Base.pick({ id: true }), ["id"]],
  ["partial", Base.partial(), ["id", "state", "unbuildable"]],
  ["refine", Base.refine(() => true), ["id", "state", "unbuildable"]],
])("%s: its fields are known before it is built", (_, record, names) => {
  expect(Object.keys(record.shape)).toEqual(names);
});

test("what is known of the fields holds after the build too", () => {
  // Checking a single field builds that field alone, so the unbuildable one does no harm here.
  expect(Base.partial({ id: true }).shape.id.safeParse(undefined).success).toBe(true);
  expect(Base.partial({ id: true }).shape.state.safeParse(undefined).success).toBe(false);
  expect(Base.shape.state.options).toEqual(["on", "off"]);
  // Shows that the trap works: the first check of a value builds the record, and the error comes
  // out then.
  expect(() => Base.safeParse({})).toThrow("missing");
});

test("a record may hold itself, by a getter or by name", () => {
  const Branch = z.object({
    name: z.string(),
    // Has to be a getter, since Branch has no value yet while this object is being made.
    get branches() {
      return z.array(Branch).optional();
    },
  });
  const Chain: z.ZodType<unknown> = z.object({ next: z.lazy(() => Chain).nullable() });
  expect(Branch.safeParse({ name: "a", branches: [{ name: "b" }] }).success).toBe(true);
  expect(Branch.safeParse({ name: "a", branches: [{ name: 1 }] }).success).toBe(false);
  expect(Chain.safeParse({ next: { next: null } }).success).toBe(true);
  expect(Chain.safeParse({ next: { next: 1 } }).success).toBe(false);
});
