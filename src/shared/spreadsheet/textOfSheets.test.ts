import { utils, write } from "@e965/xlsx";
import { expect, test } from "vitest";
import { readSheets } from "./readSheets.ts";
import { textOfSheets } from "./textOfSheets.ts";

test("a workbook's cells are text that is read in pieces, each sheet under its name", async () => {
  const book = utils.book_new();
  utils.book_append_sheet(
    book,
    utils.aoa_to_sheet([
      ["sku", "title"],
      ["A-1", 'Hose, 10"'],
    ]),
    "Stock",
  );
  utils.book_append_sheet(book, utils.aoa_to_sheet([["月", 12.5]]), "Sales");
  const sheets = await readSheets(new Uint8Array(write(book, { type: "array" })));
  const whole = '## Stock\nsku,title\nA-1,"Hose, 10"""\n## Sales\n月,12.5\n';
  expect(textOfSheets(sheets, 0, 1_000)).toEqual({
    sheets: [
      { name: "Stock", rows: 2, columns: 2 },
      { name: "Sales", rows: 1, columns: 2 },
    ],
    content: whole,
    isWhole: true,
  });
  const first = textOfSheets(sheets, 0, 20);
  expect([first.isWhole, first.content + textOfSheets(sheets, 20, 1_000).content]).toEqual([false, whole]);
});
