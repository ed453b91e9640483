import { tableDataToCSV, tableDataToMarkdown, tableDataToTSV } from "streamdown";
import { plainTextOf } from "../markdownTree.ts";
import type { TableLayout } from "./tableLayout.ts";

export const TABLE_FORMATS = {
  md: { label: "Markdown" },
  csv: { label: "CSV", convert: tableDataToCSV, separator: "," },
  tsv: { label: "TSV", convert: tableDataToTSV, separator: "\t" },
};
export type TableFormat = keyof typeof TABLE_FORMATS;

/** Without letters, a cell can call nothing. */
const AMOUNT = /^(-[\p{Sc}\p{Zs}\d.,%]*|\+[\d.,]+\p{Zs}?%)$/u;

/** Each row with all its columns: a merged cell leaves those empty that it covers. */
export function textsByColumn({ columns, rows }: TableLayout): string[][] {
  return rows.map((cells) => {
    const texts = Array<string>(columns).fill("");
    for (const { element, column } of cells) texts[column] = plainTextOf(element);
    return texts;
  });
}

/**
 * The converters put a "'" before all that could be a formula. An amount below zero is none, and would become a text,
 * which a spreadsheet leaves out of its sums. With any other cell the spreadsheet would show that sign, so it gets a
 * formula that is nothing but the text.
 */
export function tableText(format: TableFormat, table: string[][]): string {
  const [headers = [], ...rows] = table;
  if (format === "md") return tableDataToMarkdown({ headers, rows });
  const { convert, separator } = TABLE_FORMATS[format];
  const write = (cell: string) => convert({ headers: [cell], rows: [] });
  function textOf(cell: string): string {
    const text = write(cell);
    if (!/^"?'/.test(text) || cell.startsWith("'")) return text;
    return write(AMOUNT.test(cell) ? cell : `="${cell.replaceAll('"', '""')}"`).replace("'", "");
  }
  return table.map((cells) => cells.map(textOf).join(separator)).join("\n");
}
