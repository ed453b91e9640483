/*
 * Checks that `cn` accepts strings, arrays, null and conditional objects, and that a later class
 * wins over an earlier one of its group, wherever the two stand.
 */
import { expect, test } from "vitest";
import { cn } from "./cn.ts";

test.each([
  [["px-3 py-1", null, { hidden: false }, ["px-4"]], "py-1 px-4"],
  [["z-popover", "z-tooltip"], "z-tooltip"],
  [["surface-sheet shadow-md", "bg-muted shadow-signal"], "bg-muted shadow-signal"],
  [["text-sm text-primary", "text-2xs"], "text-primary text-2xs"],
  [["px-3 animate-toast", "page-x animate-none"], "page-x animate-none"],
])("a later utility replaces an earlier one of its kind, also among our own: %j", (values, expected) => {
  expect(cn(...values)).toBe(expected);
});
