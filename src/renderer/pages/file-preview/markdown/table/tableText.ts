import { tableDataToCSV, tableDataToMarkdown, tableDataToTSV } from "streamdown";

export const TABLE_FORMATS = {
  md: { label: "Markdown" },
  csv: { label: "CSV", convert: tableDataToCSV, separator: "," },
  tsv: { label: "TSV", convert: tableDataToTSV, separator: "\t" },
};
export type TableFormat = keyof typeof TABLE_FORMATS;

/** Without letters, a cell can call nothing. */
const AMOUNT = /^(-[\p{Sc}\p{Zs}\d.,%]+|\+[\d.,]+\p{Zs}?%)$/u;

/**
 * The converters put a "'" before all that could be a formula. An amount below zero is none, and would become a text,
 * which a spreadsheet leaves out of its sums.
 */
export function tableText(format: TableFormat, table: string[][]): string {
  const [headers = [], ...rows] = table;
  if (format === "md") return tableDataToMarkdown({ headers, rows });
  const { convert, separator } = TABLE_FORMATS[format];
  function textOf(cell: string): string {
    const text = convert({ headers: [cell], rows: [] });
    return AMOUNT.test(cell) ? text.replace("'", "") : text;
  }
  return table.map((cells) => cells.map(textOf).join(separator)).join("\n");
}
