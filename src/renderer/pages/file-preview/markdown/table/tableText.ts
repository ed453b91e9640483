import { tableDataToCSV, tableDataToMarkdown, tableDataToTSV } from "streamdown";

export const TABLE_FORMATS = {
  md: { label: "Markdown", convert: tableDataToMarkdown },
  csv: { label: "CSV", convert: tableDataToCSV },
  tsv: { label: "TSV", convert: tableDataToTSV },
};
export type TableFormat = keyof typeof TABLE_FORMATS;

/**
 * The converters put a "'" before all that could be a formula. An amount below zero is none, and would become a text,
 * which a spreadsheet leaves out of its sums.
 */
const MARK_OF_AMOUNT = /(?<=^|[",\t])'(?=(?:-[\p{Sc}\d.,% ]+|\+[\d.,]+ ?%)(?:[",\t]|$))/gmu;

export function tableText(format: TableFormat, [headers = [], ...rows]: string[][]): string {
  return TABLE_FORMATS[format].convert({ headers, rows }).replace(MARK_OF_AMOUNT, "");
}
