/*
 * Checks `readCsvPage` and `parseCsvCell` against real files written to a temporary folder:
 * quoting and line ends, chunk borders, encodings, paging limits and the choice between number and
 * text.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../temporaryFolder.fixture.ts";
import { parseCsvCell, readCsvPage } from "./readCsvPage.ts";

function csvFile(content: string | Buffer): string {
  const path = join(temporaryFolder(), "table.CSV");
  writeFileSync(path, content);
  return path;
}

test("reads quotes, all three line ends, blank rows and ragged rows", async () => {
  // After the header come two blank rows and one with only empty cells, and none of them counts.
  // The fourth cell behind "茶" has no field and is dropped, and the quote before "open" is ended
  // by the end of the file.
  const path = csvFile('\uFEFF"name",,n\r\n"a,""b""\nc","x,"y"z,1\r\r\n,"",\n""""\r茶,2,3,4\n"open');
  expect(await readCsvPage(path)).toEqual({
    fields: ["name", "column_2", "n"],
    rows: [
      { name: 'a,"b"\nc', column_2: 'x,y"z', n: 1 },
      { name: '"', column_2: null, n: null },
      { name: "茶", column_2: 2, n: 3 },
      { name: "open", column_2: null, n: null },
    ],
    totalRows: 4,
    page: 1,
    pageSize: 100,
    totalPages: 1,
  });
});

test("an inch mark is only a character, and a quote that never closes is refused", async () => {
  const path = csvFile(`name,n\nCable 6" black,0\n${"Hose,1\n".repeat(249)}`);
  const { rows, totalRows } = await readCsvPage(path);
  expect([rows[0], totalRows]).toEqual([{ name: 'Cable 6" black', n: 0 }, 250]);
  // The open quote makes one cell of 10,000,000 bytes, more than the 8 MiB a page may have.
  await expect(readCsvPage(csvFile(`name\n"${"Hose\n".repeat(2_000_000)}`))).rejects.toThrow("too large");
});

test("a chunk border may fall anywhere in a row", async () => {
  const rows = '"茶""\r\n,",1\r\n"",\n"""",2"\nx,"\n"';
  for (let cut = 0; cut <= Buffer.byteLength(rows); cut++) {
    // Header, filler and line ends take 256 KiB less `cut` bytes, so that border falls exactly
    // `cut` bytes into `rows`. The filler is data row 1, which makes pages 2 and 3 the first two
    // rows behind it.
    const path = csvFile(`a,b\n${"x".repeat(256 * 1024 - 5 - cut)}\n${rows}`);
    const pages = await Promise.all([2, 3].map((page) => readCsvPage(path, { page, pageSize: 1 })));
    expect(pages).toMatchObject([{ totalRows: 4, rows: [{ a: '茶"\r\n,', b: 1 }] }, { rows: [{ a: '"', b: '2"' }] }]);
  }
});

test("every page is read in the encoding of the whole file", async () => {
  // "latin1" writes each escape as one byte, which gives GBK text. Page 4 holds a single two-byte
  // character, too little to tell the encoding from that page alone.
  const path = csvFile(Buffer.from(`name\n${"\xb5\xea\xc6\xcc\n".repeat(3)}Caf\xa8\xa6\n`, "latin1"));
  const pages = await Promise.all([3, 4].map((page) => readCsvPage(path, { page, pageSize: 1 })));
  expect(pages.flatMap(({ rows }) => rows)).toEqual([{ name: "店铺" }, { name: "Café" }]);
});

test.each([
  [{ page: 2.7 }, { page: 2, pageSize: 100, first: 100, count: 100 }],
  [{ page: 9 }, { page: 3, pageSize: 100, first: 200, count: 50 }],
  [
    { page: 0, pageSize: 1000 },
    { page: 1, pageSize: 500, first: 0, count: 250 },
  ],
  [
    { page: "2", pageSize: -3 },
    { page: 1, pageSize: 1, first: 0, count: 1 },
  ],
])("pages 250 rows for %j", async (asked, expected) => {
  // The rows hold 0 to 249, so the first value on a page is also its offset: page 3 of 100 begins
  // at 200.
  const { page, pageSize, rows } = await readCsvPage(csvFile(["n", ...Array(250).keys()].join("\n")), asked);
  expect({ page, pageSize, first: rows[0]?.n, count: rows.length }).toEqual(expected);
});

test("an empty file has one empty page, and only CSV files are read", async () => {
  expect(await readCsvPage(csvFile("\n,\n"))).toMatchObject({ fields: [], rows: [], totalRows: 0, totalPages: 1 });
  // The extension is checked before the file is opened, so this path needn't exist.
  await expect(readCsvPage("/etc/passwd")).rejects.toThrow("Only CSV files can be loaded as query results");
});

test("a cell becomes a number only where nothing is lost", () => {
  expect(["3.50", " -.5 ", "1e3", "0x1F", "0", "0.25", ""].map(parseCsvCell)).toEqual([
    3.5,
    -0.5,
    1000,
    31,
    0,
    0.25,
    null,
  ]);
  // 9007199254740992 is 2^53, one above the largest safe integer, and "1e999" would become
  // Infinity.
  const texts = ["00123", "  ", "9007199254740992", "12345678901234567890", "Infinity", "1e999", "12a"];
  expect(texts.map(parseCsvCell)).toEqual(texts);
});
