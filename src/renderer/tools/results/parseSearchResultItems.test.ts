/*
 * Checks that loosely shaped search results become titled items, and that input without any such
 * item gives undefined.
 */
import { expect, test } from "vitest";
import { parseSearchResultItems } from "./parseSearchResultItems.ts";

test("search results are read from a list, whatever its fields are called", () => {
  // The url stands in for the null title and 7 becomes a text; the other three entries drop out.
  const json = JSON.stringify([{ title: null, url: "example.com", snippet: 7 }, { other: 1 }, null, "text"]);
  expect(parseSearchResultItems(json)).toEqual([{ title: "example.com", description: "7" }]);
  expect(["[{}]", "{}", "[", undefined].map(parseSearchResultItems).filter(Boolean)).toEqual([]);
});
