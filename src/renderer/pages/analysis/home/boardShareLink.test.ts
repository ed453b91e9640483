/*
 * Checks the pure helpers behind the home page with tables of input and expected result: reading a
 * share link, proposing a name for an import, and wording how long ago a board was opened.
 */
import { expect, test } from "vitest";
import { translate } from "../../../i18n/i18n.ts";
import { ageOf } from "./AnalysisOverview.tsx";
import { defaultImportName, parseBoardShareLink } from "./boardShareLink.ts";

// Covers decoding and refusal. "100%.md" is no valid encoding and is kept as written, while
// "..%2F..%2Fx" decodes to a name with slashes and gives null.
test.each([
  [
    " https://console.example/bi/u1/sales%20%E9%94%80.md?tab=1#top ",
    { sourceOwnerUserId: "u1", fileName: "sales 销.md" },
  ],
  ["http://any.host/x/bi/u1/100%.md", { sourceOwnerUserId: "u1", fileName: "100%.md" }],
  ["https://console.example/sales.md", null],
  ["/bi/u1/sales.md", null],
  ["ftp://console.example/bi/u1/sales.md", null],
  ["https://console.example/bi/u1/..%2F..%2Fx", null],
  ["https://console.example/bi/u1/a%5Cb", null],
  ["https://console.example/bi/u1/a%00b", null],
])("%s leads to %j", (link, board) => {
  expect(parseBoardShareLink(link)).toEqual(board);
});

// The endings go only when name and file name agree after trimming. In the last row .md, --12ef,
// -kvabcd and -o1234 come off in that order, leaving "a".
test.each([
  [{ name: "Sales", fileName: "x--1a2b3c4d.md" }, "Sales"],
  [{ name: "Sales\u2003\u2003of\u{e0041}", fileName: "x.md" }, "Sales of‹U+E0041›"],
  [{ name: "weekly--1a2b3c.MD", fileName: "weekly--1a2b3c.MD " }, "weekly"],
  [{ name: "a-o1234-kvabcd--12ef.md", fileName: "a-o1234-kvabcd--12ef.md" }, "a"],
])("%j is imported as %s", (source, name) => {
  expect(defaultImportName(source)).toBe(name);
});

// Sits on both sides of the unit changes: 59 and 60 minutes, then 1439 and 1440, where 23h turns
// into 1d.
test.each([
  [59, "59m ago"],
  [60, "1h ago"],
  [24 * 60 - 1, "23h ago"],
  [24 * 60, "1d ago"],
])("what was opened %i minutes ago reads %s", (minutes, age) => {
  const t = ((key: "minutesAgo", options: { count: number }) => translate(`analysis:${key}`, options)) as never;
  expect(ageOf(0, minutes * 60_000, t)).toBe(age);
});
