/** A quoted start, the rest of the cell, and what ends it. */
const CELL = /(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^,\r\n]*)([,\r\n]|$)/g;

/** The cells of each row that holds something. A quote opens quoting only at a cell's start; doubled inside, it is itself. */
export function parseCsvText(text: string): string[][] {
  const rows: string[][] = [];
  let cells: string[] = [];
  for (const [, quoted = "", rest, end] of text.replace(/^\uFEFF/, "").matchAll(CELL)) {
    cells.push(quoted.replaceAll('""', '"') + rest);
    if (end === ",") continue;
    if (cells.some(Boolean)) rows.push(cells);
    cells = [];
  }
  return rows;
}

export function csvFieldsOf(header: string[] = []): string[] {
  return header.map((cell, index) => cell || `column_${index + 1}`);
}
