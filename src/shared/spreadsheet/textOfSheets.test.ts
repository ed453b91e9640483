/*
 * Follows a workbook's bytes through `readSheets` to the CSV text of `textOfSheets`. The workbooks
 * are made in memory, by the library or, for OpenDocument, as literal XML. The second argument of
 * `readSheets` decides how numbers are written: with `exactNumber` the value stays readable where
 * the cell's format would round it.
 */
import { utils, write } from "@e965/xlsx";
import { expect, test } from "vitest";
import { exactNumber } from "./numberFormats.ts";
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
  // A quote is doubled and the cell enclosed, hence three of them after the 10.
  const whole = '## Stock\nsku,title\nA-1,"Hose, 10"""\n## Sales\n月,12.5\n';
  expect(textOfSheets(sheets, 0, 1_000)).toEqual({
    sheets: [
      { name: "Stock", rows: 2, columns: 2 },
      { name: "Sales", rows: 1, columns: 2 },
    ],
    content: whole,
    isWhole: true,
  });
  // The first two lines take 19 characters, so this piece ends within "A-1". Joined with the rest,
  // it must lose nothing.
  const first = textOfSheets(sheets, 0, 20);
  expect([first.isWhole, first.content + textOfSheets(sheets, 20, 1_000).content]).toEqual([false, whole]);
});

test("numbers are exact, dates have their year, and empty rows cost one line", async () => {
  // Rounded texts have the value in brackets behind them, and dates come in full whatever part of
  // them the format shows.
  const cells: [value: number, format: string, text: string][] = [
    [12.49, "0", "12.49"],
    [-1234.5, '"¥"#,##0.00', '"-¥1,234.50"'],
    [123, "00000", "00123"],
    [0.1249, "0%", "12% (0.1249)"],
    [23.7881, "0.00\\ €", "23.79 € (23.7881)"],
    [-1234.5, "#,##0.00;(#,##0.00)", '"(1,234.50)"'],
    [-5, "0;[Red]0", "-5"],
    [123_456, '0.0,"K"', "123.5K (123456)"],
    [45_810, 'm"月"d"日"', "2025-06-02"],
    [45_810.5, "h:mm", "2025-06-02 12:00:00"],
    [0.75, "h:mm", "18:00:00"],
    [1.5, "[h]:mm", "36:00:00"],
    [2 ** 60, "0", "1.15292150460685e+18"],
  ];
  const sheet = utils.aoa_to_sheet([cells.map(([value]) => value)]);
  for (const [column, [, z]] of cells.entries()) Object.assign(sheet[utils.encode_cell({ r: 0, c: column })], { z });
  // These 4999 cells have a formula whose result is an empty text. They count towards the sheet's
  // size but show nothing, so one line stands for all their rows.
  for (let row = 1; row < 5000; row++) sheet[`C${row + 1}`] = { t: "s", v: "", f: 'IF(A1="","","")' };
  // This also extends the sheet's range to row 5001. Cells set directly on the object don't, and
  // the library writes only what is within the range.
  utils.sheet_add_aoa(sheet, [["end"]], { origin: "A5001" });
  const bytes = write({ SheetNames: ["Stock"], Sheets: { Stock: sheet } }, { type: "array" });
  const { content } = textOfSheets(await readSheets(new Uint8Array(bytes), exactNumber), 0, 1_000);
  expect(content).toBe(`${cells.map(([, , text]) => text).join()}\n(empty rows: 4999)\nend\n`);
});

test("each row that a filter or its sheet hides says so, as the next piece may begin there", async () => {
  const stock = utils.aoa_to_sheet([["sku"], ["A-1"], ["A-2"], ["A-3"]]);
  // By row from 0. The last row has no entry and so is shown.
  stock["!rows"] = [{}, { hidden: true }, { hidden: true }];
  const book = {
    SheetNames: ["Old", "Stock"],
    Sheets: { Old: utils.aoa_to_sheet([["sku"], ["A-1"]]), Stock: stock },
    Workbook: { Sheets: [{ Hidden: 1 as const }, {}] },
  };
  const bytes = write(book, { type: "array", cellStyles: true });
  const { content } = textOfSheets(await readSheets(new Uint8Array(bytes)), 0, 1_000);
  expect(content).toBe("## Old\n(hidden) sku\n(hidden) A-1\n## Stock\nsku\n(hidden) A-1\n(hidden) A-2\nA-3\n");
});

test("of an OpenDocument workbook each cell says what it shows, whichever format its column has", async () => {
  // Each first part closes the attribute `office:value-type` and opens the next one, whose closing
  // quote comes from the template below.
  const cells = [
    ['percentage" office:value="0.125', "12,50 %"],
    ['currency" office:value="1234.5', "1.234,50 €"],
    ['date" office:date-value="2025-06-02', "02.06.25"],
    ['time" office:time-value="PT36H15M00S', "36:15:00"],
    ['float" office:value="9.5', "9,5"],
  ];
  const markup = cells.map(
    ([value, text]) => `<table:table-cell office:value-type="${value}"><text:p>${text}</text:p></table:table-cell>`,
  );
  const bytes = new TextEncoder().encode(`<?xml version="1.0"?><office:document><office:body><office:spreadsheet>
    <table:table table:name="Juni"><table:table-row>${markup.join("")}</table:table-row></table:table>
    </office:spreadsheet></office:body></office:document>`);
  const shown = textOfSheets(await readSheets(bytes), 0, 1_000).content;
  expect(shown).toBe('"12,50 %","1.234,50 €",02.06.25,36:15:00,"9,5"\n');
  // The same bytes again: now a number that is shown rounded or with a unit has its value behind
  // it, and the date has its full year.
  const exact = textOfSheets(await readSheets(bytes, exactNumber), 0, 1_000).content;
  expect(exact).toBe('"12,50 % (0.125)","1.234,50 € (1234.5)",2025-06-02,36:15:00,9.5\n');
});
