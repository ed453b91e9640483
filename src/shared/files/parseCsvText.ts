const LINE_END = /\r\n?|\n/g;

/** The cells of each row that holds something. */
export function parseCsvText(text: string): string[][] {
  return splitCsvRows(text).filter((cells) => cells.some(Boolean));
}

/** The cells of every row. A quote opens quoting only at a cell's start; doubled inside, it is itself. */
export function splitCsvRows(text: string, separator: "," | ";" | "\t" | "|" = ","): string[][] {
  // A quoted start, the rest of the cell, and what ends it.
  const cell = new RegExp(
    `(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^${separator}\\r\\n]*)([${separator}]|\\r\\n?|\\n|$)`,
    "y",
  );
  const rows: string[][] = [];
  for (let at = text.startsWith("\uFEFF") ? 1 : 0; at < text.length; ) {
    LINE_END.lastIndex = at;
    const lineEnd = LINE_END.exec(text);
    const line = text.slice(at, lineEnd?.index);
    // Most lines have no quotes, and splitting them is many times faster.
    if (!line.includes('"')) {
      rows.push(line.split(separator));
      at = lineEnd ? LINE_END.lastIndex : text.length;
      continue;
    }
    const cells: string[] = [];
    cell.lastIndex = at;
    for (let end: string | undefined = separator; end === separator; at = cell.lastIndex) {
      const [, quoted = "", rest = "", cellEnd] = cell.exec(text) ?? [];
      cells.push(quoted.replaceAll('""', '"') + rest);
      end = cellEnd;
    }
    rows.push(cells);
  }
  return rows;
}

export function csvFieldsOf(header: string[] = []): string[] {
  return header.map((cell, index) => cell || `column_${index + 1}`);
}
