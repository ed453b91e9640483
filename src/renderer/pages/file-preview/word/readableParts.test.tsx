/*
 * Rewrites small pieces of Word markup and parses the result again, to check the structure that
 * the reader will meet rather than the exact text of the XML.
 */
import { expect, test } from "vitest";
import { readablePart } from "./readableParts.ts";

const field = (content: string) => `<w:sdt><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;

test("what stands in a rectangle or an oval lies on it", () => {
  const box = (outline: string) => `<v:${outline} style="width:9pt"><v:textbox>${outline}</v:textbox></v:${outline}>`;
  const part = readablePart(
    `<w:p xmlns:w="urn:w" xmlns:v="urn:schemas-microsoft-com:vml">${box("rect")}${box("oval")}</w:p>`,
  );
  const { children } = new DOMParser().parseFromString(part, "application/xml").documentElement;
  // The style must have moved from the outline to the new shape around it, where outline and text
  // box now stand side by side: "width:9pt", "rect", "textbox".
  const read = (shape: Element) => [shape.getAttribute("style"), ...[...shape.children].map((it) => it.localName)];
  expect([...children].map(read)).toEqual([
    ["width:9pt", "rect", "textbox"],
    ["width:9pt", "oval", "textbox"],
  ]);
});

test("rows, cells and sums stay in their table, and an amount below zero keeps its sign", () => {
  const sum = "<w:tc><w:p><w:fldSimple><w:r><w:t>90.00</w:t></w:r></w:fldSimple></w:p></w:tc>";
  const discount = "<w:tc><w:p><w:r><w:noBreakHyphen/><w:t>10.00</w:t></w:r></w:p></w:tc>";
  // The first row is wrapped as a whole and its second cell once more, so nested wrappers have to
  // dissolve too.
  const rows = `${field(`<w:tr>${cell("Mug")}${field(cell("7"))}</w:tr>`)}<w:tr>${discount}${sum}</w:tr>`;
  const part = readablePart(`<w:tbl xmlns:w="urn:w">${rows}</w:tbl>`);
  const table = new DOMParser().parseFromString(part, "application/xml").documentElement;
  // Only direct children count: a wrapper left at any level between row and run would make its
  // text missing here.
  const textsIn = (row: Element) => [...row.querySelectorAll(":scope > tc > p > r")].map((run) => run.textContent);
  expect([...table.querySelectorAll(":scope > tr")].map(textsIn)).toEqual([
    ["Mug", "7"],
    ["\u201110.00", "90.00"],
  ]);
});
