/*
 * Checks countFittingTags on both sides of the widths where its result changes.
 */
import { expect, test } from "vitest";
import { countFittingTags } from "./countFittingTags.ts";

// With gaps of 4, three tags take 158. Two and their counter take 104 + 4 + 20 = 128, one and its
// counter 50 + 4 + 30 = 84.
test.each([
  { room: 158, fitting: 3, why: "the last tag needs no counter" },
  { room: 157, fitting: 2, why: "one is hidden" },
  { room: 128, fitting: 2, why: "two tags and the counter fit exactly" },
  { room: 127, fitting: 1, why: "the second tag would fit, but not with the counter" },
  { room: 83, fitting: 0, why: "the counter for two is wider" },
  { room: 0, fitting: 3, why: "nothing is laid out yet" },
])("$fitting tags fit into $room px: $why", ({ room, fitting }) => {
  expect(countFittingTags([50, 50, 50], [20, 30, 30], room)).toBe(fitting);
});
