import { expect, test } from "vitest";
import { readablePart } from "./readableParts.ts";

const field = (content: string) => `<w:sdt><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;

test("rows, cells and sums stay in their table, and an amount below zero keeps its sign", () => {
  const sum = "<w:tc><w:p><w:fldSimple><w:r><w:t>90.00</w:t></w:r></w:fldSimple></w:p></w:tc>";
  const discount = "<w:tc><w:p><w:r><w:noBreakHyphen/><w:t>10.00</w:t></w:r></w:p></w:tc>";
  const rows = `${field(`<w:tr>${cell("Mug")}${field(cell("7"))}</w:tr>`)}<w:tr>${discount}${sum}</w:tr>`;
  const part = readablePart(`<w:tbl xmlns:w="urn:w">${rows}</w:tbl>`);
  const table = new DOMParser().parseFromString(part, "application/xml").documentElement;
  const textsIn = (row: Element) => [...row.querySelectorAll(":scope > tc > p > r")].map((run) => run.textContent);
  expect([...table.querySelectorAll(":scope > tr")].map(textsIn)).toEqual([
    ["Mug", "7"],
    ["\u201110.00", "90.00"],
  ]);
});
