/*
 * Runs readSheets on whole files built in memory and compares what it returns, mostly as the texts
 * of the cells. The inputs go from CSV and web pages to workbooks of several kinds and an
 * OpenDocument archive. Sheets pass through cellsIn, often by way of textsOf, to become rows that
 * can be compared; zipped packs changed parts into an archive again. Files that are damaged or too
 * large have to reject rather than give a sheet.
 */
import { buffer } from "node:stream/consumers";
import { utils, write } from "@e965/xlsx";
import { groupBy } from "es-toolkit";
import { expect, test } from "vitest";
import { ZipFile } from "yazl";
import { unpackZip } from "#shared/files/unpackZip.ts";
import { exactNumber } from "#shared/spreadsheet/numberFormats.ts";
import { readSheets, type Sheet } from "#shared/spreadsheet/readSheets.ts";
import { cellsIn } from "./cellsIn.ts";
import { writeScriptedWorkbook } from "./workbook.fixture.ts";

const utf8 = (text: string) => new TextEncoder().encode(text);

/**
 * Asks for the whole sheet at once and sorts the cells back into rows. Empty cells count, so a
 * short row is filled up with empty strings. A missing sheet, or one without rows, gives an empty
 * list, because the range then ends at -1.
 */
function textsOf(sheet: Sheet | undefined): string[][] {
  const { rows = 0, columns = 0 } = sheet ?? {};
  const cells = cellsIn(sheet, { rowStart: 0, rowEnd: rows - 1, columnStart: 0, columnEnd: columns - 1 });
  return Array.from({ length: rows }, (_, row) => cells.filter((it) => it.row === row).map(({ content }) => content));
}

// Cells have to keep the characters of the file: 00123 would lose its zeros as a number, and a
// code of 18 digits has more than a double holds exactly. The separator has to be found from the
// content: with semicolons, the commas in 9,50,1 stay part of one cell.
test.each([
  [
    "codes and dates stay as they are",
    utf8("202506021234567890,00123,2025/6/2\n,1e5,=A1\n"),
    [
      ["202506021234567890", "00123", "2025/6/2"],
      ["", "1e5", "=A1"],
    ],
  ],
  ["GBK", Uint8Array.of(0xb5, 0xea, 0xc6, 0xcc, 0x2c, 0x31), [["店铺", "1"]]],
  ["UTF-16", new Uint8Array(Buffer.from("\uFEFF店铺\t1\r\n", "utf16le")), [["店铺", "1"]]],
  [
    "a byte-order mark",
    utf8("\uFEFFID,a\r\n1,2\r\n"),
    [
      ["ID", "a"],
      ["1", "2"],
    ],
  ],
  [
    "quotes, and an empty row",
    utf8('"a, ""b""\nc",Cable 6" long\n\n"d"'),
    [
      ['a, "b"\nc', 'Cable 6" long'],
      ["", ""],
      ["d", ""],
    ],
  ],
  [
    "semicolons beside decimal commas",
    utf8('"Prices, net"\nName;Preis\nLampe;9,50,1\n'),
    [
      ["Prices, net", ""],
      ["Name", "Preis"],
      ["Lampe", "9,50,1"],
    ],
  ],
  ["codes that are kept from becoming numbers", utf8('="00123","=""0045""",9\n'), [["00123", "0045", "9"]]],
  [
    "a tab at the end of each code",
    utf8("订单号\t,金额\n202506021234567890\t,9\n"),
    [
      ["订单号\t", "金额"],
      ["202506021234567890\t", "9"],
    ],
  ],
  ["a named separator", utf8("sep=|\na,b|c\n"), [["a,b", "c"]]],
  [
    "a title above its columns",
    utf8("Store: Acme | Period: June\nSKU,Units\nA1,3\n"),
    [
      ["Store: Acme | Period: June", ""],
      ["SKU", "Units"],
      ["A1", "3"],
    ],
  ],
  ["no text at all", utf8(""), []],
])("a CSV file with %s", async (_case, bytes, expected) => {
  const [sheet] = await readSheets(bytes);
  expect(textsOf(sheet)).toEqual(expected);
});

// Written as Latin-1, each character becomes one byte, so the escapes turn into the same GBK bytes
// as in the CSV case above. The web page gives the first character as an entity and the second as
// raw bytes, and both must come out right in one cell.
test.each([
  ["text with tabs", "\xb5\xea\xc6\xcc\t00123\n"],
  ["a web page", "\r\n\r\n<html><table><tr><td>&#24215;\xc6\xcc</td><td>00123</td></tr></table></html>"],
])("%s in GBK that only calls itself a workbook is read as what it is", async (_case, bytes) => {
  const [sheet] = await readSheets(Buffer.from(bytes, "latin1"));
  expect(textsOf(sheet)).toEqual([["店铺", "00123"]]);
});

// Inline tags add no space of their own, while neighbouring blocks are parted by one and a br by a
// line break. The cell tags inside the script and the comment must not open cells, and the text
// after a comment that never ends is kept. The second row is filled up to four columns.
test("words of a web page's cell stay apart beside its tags", async () => {
  const cells = [
    "Anna <b>Smith</b>",
    "<span>12</span>&#160;<i>34</i>",
    "<b>Qty:</b>&nbsp;12<!-- <td> --><br> pcs",
    "<div>Shirt</div><div>Red</div><!-- sold out",
  ];
  const [sheet] = await readSheets(
    utf8(
      `<?xml version="1.0"?><html><script>"<tr><td>x"</script><table><tr>\n<td> <p>${cells.join("</p>\n</td>\n<td><p>")}</p></td></tr><tr><td>7</td></tr></table>`,
    ),
  );
  expect(textsOf(sheet)).toEqual([
    ["Anna Smith", "12\u00A034", "Qty:\u00A012\npcs", "Shirt Red sold out"],
    ["7", "", "", ""],
  ]);
});

// The last list gives row, column, rowSpan and colSpan of each merged area. In the first case the
// inner table has two rows and two columns, so the order's number and total each span two rows,
// and the heading Items and the dash below it each span two columns. That keeps 9.50 under Total.
test.each([
  [
    "a table within a cell",
    "<tr><th>Order<th>Items<th>Total<tr><td>1<td><table><tr><td>Mug<td>2<tr><td>Cup<td>4</table><td>9.50<tr><td>2<td>-<td>0",
    [
      ["Order", "Items", "Total"],
      ["1", "Mug", "2", "9.50"],
      ["Cup", "4"],
      ["2", "-", "0"],
    ],
    [
      [0, 1, 1, 2],
      [1, 0, 2, 1],
      [1, 3, 2, 1],
      [3, 1, 1, 2],
    ],
  ],
  [
    "a title in a table of its own",
    "<tr><td>June</table><p></p><table></table><table><tr><td>SKU<td>Units",
    [["June"], ["SKU", "Units"]],
    [],
  ],
  [
    "tables that don't end, or end too early",
    "<tr><td>June</td></tr><table><tr><td>SKU<td>Units</table></table><tr><td>A-1<td>9",
    [["June"], ["SKU", "Units"], ["A-1", "9"]],
    [],
  ],
  [
    "cells across rows and columns",
    '<tr><th rowspan=2>SKU</th><th colspan="2">Stock</th></tr><tr><td title="a > b">DE</td><td>FR</td></tr>',
    [
      ["SKU", "Stock"],
      ["DE", "FR"],
    ],
    [
      [0, 0, 2, 1],
      [0, 1, 1, 2],
    ],
  ],
])("a web page's figures stay under their headings with %s", async (_case, rows, texts, spans) => {
  const [sheet] = await readSheets(utf8(`<html><table>${rows}</table></html>`));
  const cells = cellsIn(sheet, { rowStart: 0, rowEnd: 9, columnStart: 0, columnEnd: 9 });
  // cellsIn puts merged areas first, so the cells are sorted back into reading order before they
  // are grouped. The range is larger than these tables, and the empty cells it adds are left out.
  const inOrder = cells.filter(({ content }) => content).sort((a, b) => a.row - b.row || a.column - b.column);
  expect(Object.values(groupBy(inOrder, ({ row }) => row)).map((row) => row.map(({ content }) => content))).toEqual(
    texts,
  );
  const merged = inOrder.filter(({ rowSpan, colSpan }) => rowSpan * colSpan > 1);
  expect(merged.map(({ row, column, rowSpan, colSpan }) => [row, column, rowSpan, colSpan])).toEqual(spans);
});

test("a workbook's cells show as formatted, and a merged area comes first, from its own corner", async () => {
  const prices = utils.aoa_to_sheet([[0.125, 45_810, null, { t: "n", v: 0, f: "A1-A1" }, "end"], []]);
  Object.assign(prices.A1, { z: "0.0%" });
  Object.assign(prices.B1, { z: "m/d/yy" });
  // The stated size is one cell, yet the merged area reaches D4, so the sheet is expected to count
  // four rows and four columns.
  const merged = { "!ref": "A1:A1", "!merges": [utils.decode_range("B2:D4")] };
  const book = { SheetNames: ["Prices", "价格", "None"], Sheets: { Prices: prices, 价格: merged, None: {} } };
  const sheets = await readSheets(new Uint8Array(write(book, { type: "array" })));

  expect(sheets.map(({ name, rows, columns }) => [name, rows, columns])).toEqual([
    ["Prices", 1, 5],
    ["价格", 4, 4],
    ["None", 0, 0],
  ]);
  expect(textsOf(sheets[0])).toEqual([["12.5%", "2025-06-02", "", "0", "end"]]);
  // The range cuts the area off after two rows and one column, but it is still listed with its
  // full span of three by three. Of the six places in the range it covers two, B2 and B3, which
  // leaves four single cells after it.
  const cells = cellsIn(sheets[1], { rowStart: 0, rowEnd: 2, columnStart: 0, columnEnd: 1 });
  expect(cells.map(({ row, column, rowSpan, colSpan }) => [row, column, rowSpan, colSpan])).toEqual([
    [1, 1, 3, 3],
    [0, 0, 1, 1],
    [0, 1, 1, 1],
    [1, 0, 1, 1],
    [2, 0, 1, 1],
  ]);
});

// The day number 45,810 is 2 June 2025, and a fraction is the time: .5 is noon. Several values
// test rounding: 1.275 is stored slightly below itself, yet has to give 1.28. In the format with 万
// the comma divides by a thousand, so 123,456 becomes 123, and the escaped point goes before its
// last digit: 12.3. Where a section writes its own minus or brackets, no second sign may appear.
test.each<[string | number, number, string]>([
  ["¥#,##0.00", 39.9, "¥39.90"],
  ["#,##0.00元;[Red]-#,##0.00元", -1234.5, "-1,234.50元"],
  ["£0.00", 2, "£2.00"],
  ["yyyy年m月d日", 45_810, "2025年6月2日"],
  ['"¥"0.00"/件"', 2, "¥2.00/件"],
  [31, 45_810, "2025年6月2日"],
  [57, 45_810, "2025年6月"],
  ["yyyy-mm-dd aaaa", 45_810, "2025-06-02 星期一"],
  ["aaa", 45_810, "一"],
  ["[$-804]dddd", 45_814, "星期五"],
  ["[$-409]ddd", 45_810, "Mon"],
  [14, 45_810, "2025-06-02"],
  [22, 45_810.5, "2025-06-02 12:00"],
  [55, 45_810.75, "下午6时00分"],
  ["#,##0\\ _€", 1235, "1,235  "],
  ['_-* #,##0.00\\ "€"_-;\\-* #,##0.00\\ "€"_-', -1234.5, "-1,234.50 € "],
  ["0.0\\ %", 0.125, "12.5 %"],
  ["[$-409]#,##0 pcs", 1235, "1,235 pcs"],
  ['[>=10000]0\\.0,"万";0', 123_456, "12.3万"],
  ['[>=10000]0\\.0,"万";0', -85, "-85"],
  ["[>=0]#,##0;(#,##0)", -1235, "(1,235)"],
  ["[>0]▲0.0%;▼0.0%", -0.12, "▼12.0%"],
  ['[>=1000]0.0,"K";[<=-1000]"-"0.0,"K";0', -1500, "-1.5K"],
  ["[Red][<-5]0;[Blue][>5]0;0", -12, "-12"],
  ["0%", 0.285, "29%"],
  ["0%", -0.285, "-29%"],
  ["0.00", 1.275, "1.28"],
  ['"$"#,##0.00', 9.995, "$10.00"],
  ['"¥"0.00', -0.001, "¥0.00"],
  ["dd.mm.yyyy hh:mm:ss.0", 45_810.5, "02.06.2025 12:00:00.0"],
  ['General"件"', 2.5, "2.5件"],
  [0, 6_901_234_567_890, "6901234567890"],
  ["@", 6_901_234_567_890, "6901234567890"],
])("a number in the format %s shows as office programs show it", async (format, value, text) => {
  const [sheet] = await readSheets(writeScriptedWorkbook(`<c r="A1" s="1"><v>${value}</v></c>`, [format]));
  expect(textsOf(sheet)).toEqual([[text]]);
});

test("a workbook of Excel 95 shows its words in the encoding of its system", async () => {
  const book = { SheetNames: ["Name"], Sheets: { Name: utils.aoa_to_sheet([["Shop", 12]]) } };
  const bytes = Buffer.from(write(book, { type: "buffer", bookType: "biff5" })).toString("latin1");
  // Each replacement is as long in bytes as the word it replaces, four for four, so the lengths
  // and offsets stored in the file still hold. Latin-1 carries every byte through the string and
  // back unchanged.
  const inGbk = bytes.replace("Shop", "\xb5\xea\xc6\xcc").replace("Name", "\xc9\xcc\xc6\xb7");
  const [sheet] = await readSheets(Uint8Array.from(Buffer.from(inGbk, "latin1")));
  expect([sheet?.name, textsOf(sheet)]).toEqual(["商品", [["店铺", "12"]]]);
});

test("a formula without a stored result shows itself, and an error its name", async () => {
  // A1 has an empty result and B1 none, so both show their formulas. D1 shows its formula too,
  // despite a stored 0, while the 0 in F1 has no formula and stays a number. E1 has a result, 6,
  // and shows that.
  const cells =
    '<c r="A1"><f>SUM(B2:B9)</f><v></v></c><c r="B1"><f>A1*2</f></c><c r="C1" t="e"><v>#DIV/0!</v></c>' +
    '<c r="D1"><f>SUM(D2:D9)</f><v>0</v></c><c r="E1"><f>2*3</f><v>6</v></c><c r="F1"><v>0</v></c>';
  const [sheet] = await readSheets(writeScriptedWorkbook(cells));
  expect(textsOf(sheet)).toEqual([["=SUM(B2:B9)", "=A1*2", "#DIV/0!", "=SUM(D2:D9)", "6", "0"]]);
});

test("an OpenDocument file's numbers show as they were written, and exactly where asked for", async () => {
  const cellOf = (type: string, value: number, text: string) =>
    `<table:table-cell office:value-type="${type}" office:value="${value}"><text:p>${text}</text:p></table:table-cell>`;
  const cells = [
    cellOf("percentage", 0.19, "19,00 %"),
    cellOf("currency", 1250, "1.250,00 €"),
    cellOf("float", 7, "7"),
  ];
  const table = `<table:table table:name="Tax"><table:table-row>${cells.join("")}</table:table-row></table:table>`;
  const archive = new ZipFile();
  for (const [name, xml] of Object.entries({
    "META-INF/manifest.xml": "<manifest:manifest/>",
    "styles.xml": "<office:document-styles/>",
    "content.xml": `<office:document-content>${table}</office:document-content>`,
  }))
    archive.addBuffer(Buffer.from(xml), name);
  archive.end();
  const bytes = Uint8Array.from(await buffer(archive.outputStream));
  // The same bytes are read twice. With exactNumber the value follows the text in brackets where
  // the two differ, as in 19,00 % (0.19); the plain 7 already says it all and gets none.
  const [[shown], [exact]] = await Promise.all([readSheets(bytes), readSheets(bytes, exactNumber)]);
  expect([textsOf(shown), textsOf(exact)]).toEqual([
    [["19,00 %", "1.250,00 €", "7"]],
    [["19,00 % (0.19)", "1.250,00 € (1250)", "7"]],
  ]);
});

test("a workbook whose parts are together longer than any text fails at once, as too large", async () => {
  const bytes = writeScriptedWorkbook('<c r="A1"><v>1</v></c>');
  let entry = bytes.length;
  for (const size of [300_000_000, 300_000_000]) {
    // Finds the entries of the archive's central directory from the end backwards, by their
    // signature; starting at entry - 1 moves on to the one before.
    entry = Buffer.from(bytes).lastIndexOf(Buffer.of(0x50, 0x4b, 1, 2), entry - 1);
    // Byte 24 of such an entry holds the unpacked size, lowest byte first. Only the stated sizes
    // change, to 600 million together, so the refusal can't depend on unpacking that much.
    new DataView(bytes.buffer, bytes.byteOffset).setUint32(entry + 24, size, true);
  }
  await expect(readSheets(bytes)).rejects.toMatchObject({ reason: "tooLarge" });
});

async function zipped(parts: Iterable<[name: string, content: Uint8Array | string]>) {
  const archive = new ZipFile();
  // Forces the 64-bit size fields, which small archives otherwise do without, so a tiny file can
  // test how they are read.
  for (const [name, content] of parts) archive.addBuffer(Buffer.from(content), name, { forceZip64Format: true });
  archive.end();
  return Uint8Array.from(await buffer(archive.outputStream));
}

test("a workbook whose sizes are written for large files opens", async () => {
  const [sheet] = await readSheets(await zipped(await unpackZip(writeScriptedWorkbook('<c r="A1"><v>7</v></c>'))));
  expect(textsOf(sheet)).toEqual([["7"]]);
});

test("a workbook opens whose chart has a sheet of its own, and whose colours are of an unusual kind", async () => {
  const parts = await unpackZip(writeScriptedWorkbook('<c r="A1"><v>7</v></c>'));
  const theme = "application/vnd.openxmlformats-officedocument.theme+xml";
  // What names the sheet names the chart's, too.
  const chart = (tag: string) => tag.replace("Orders", "Chart").replace("rId1", "rId2").replaceAll("work", "chart");
  const withChart = Array.from(parts, ([name, content]): [string, string] => {
    const markup = Buffer.from(content).toString();
    // Without the g flag, this doubles the first matching tag of each part. The copy is renamed
    // for the chart: worksheets becomes chartsheets and rId1 becomes rId2, so the two entries
    // don't clash.
    const named = markup.replace(/<[^<>]*(?:Orders|worksheets)[^<>]*>/, (tag) => tag + chart(tag));
    return [
      name,
      named.replace("</Types>", `<Override PartName="/xl/theme/theme1.xml" ContentType="${theme}"/></Types>`),
    ];
  });
  const added: [string, string][] = [
    ["xl/theme/theme1.xml", "<theme/>"],
    ["xl/chartsheets/sheet1.xml", '<chartsheet><drawing r:id="rId1"/></chartsheet>'],
    ["xl/chartsheets/_rels/sheet1.xml.rels", '<Relationship Id="rId1" Target="../drawings/drawing1.xml"/>'],
    ["xl/drawings/drawing1.xml", '<cx:chart r:id="rId1"/>'],
  ];
  const sheets = await readSheets(await zipped([...withChart, ...added]));
  // The chart's sheet keeps its place in the list but has no rows, so the sheets after it would
  // not shift.
  expect(sheets.map((sheet) => [sheet.name, textsOf(sheet)])).toEqual([
    ["Orders", [["7"]]],
    ["Chart", []],
  ]);
});

const order = writeScriptedWorkbook('<c r="A1"><v>1200</v></c>');

// Each case has to reject, since a wrong figure would look like a right one. Changing 1200 to 1300
// keeps the length, so the archive's structure holds and its checksum is what no longer fits. In
// the last case t="s" makes 7 an index into the shared strings instead of a number.
test.each([
  [
    "a digit that isn't the one that was saved",
    Buffer.from(Buffer.from(order).toString("latin1").replace("1200", "1300"), "latin1"),
  ],
  ["only half of its bytes", order.subarray(0, order.length / 2)],
  ["nothing but zeros", new Uint8Array(5000)],
  ["a sheet that can't be read", writeScriptedWorkbook('<c r="A1" t="s"><v>7</v></c>')],
])("a workbook with %s fails instead of showing something else", async (_case, bytes) => {
  await expect(readSheets(Uint8Array.from(bytes))).rejects.toThrow();
});
