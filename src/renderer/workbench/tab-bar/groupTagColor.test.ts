/*
 * Checks that group colours differ, don't depend on the order of the keys and are reused for a
 * ninth group.
 */
import { range } from "es-toolkit";
import { expect, test } from "vitest";
import { groupTagColor } from "./groupTagColor.ts";

test("up to eight groups differ in colour, and keep it when they are moved", () => {
  const keys = ["ai", ...range(7).map((index) => `business:app${index * 8}`)];
  const colors = keys.map((key) => groupTagColor(key, keys));
  expect(new Set(colors).size).toBe(8);
  expect(keys.map((key) => groupTagColor(key, keys.toReversed()))).toEqual(colors);
  expect(colors).toContain(groupTagColor("business:ninth", keys));
  // `ai` sorts first and hashes to 3030; 3030 % 8 is 6, the pink entry.
  expect(colors[0]).toContain("pink");
});
