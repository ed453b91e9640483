/*
 * Shows rows as a table that can be filtered by a text and sorted by one column. Filter and sort
 * are local state, and each render arranges all the given rows before cutting them to the display
 * limit, so a match far down the list is still found. Captions give the summary and the number of
 * rows shown, and a single wide row says so when there are none.
 */
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { ArrowsDownUpIcon } from "@phosphor-icons/react/ArrowsDownUp";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { useState } from "react";
import type { LooseRecord } from "#shared/looseRecords.ts";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { Caption } from "../parts/texts.tsx";
import { cellText, shortText } from "./valueTexts.ts";

export interface ResultTable {
  fields: string[];
  rows: LooseRecord[];
  /** Of the whole result, when `rows` is only its start. */
  total?: number;
}

interface Sort {
  field: string;
  order: "ascending" | "descending";
}

const MAX_ROWS = 50;
/**
 * A table of 7 rows gets no filter box, one of 8 does.
 */
const MIN_ROWS_TO_FILTER = 8;
const SORT_ICONS = { none: ArrowsDownUpIcon, ascending: ArrowUpIcon, descending: ArrowDownIcon };

export function ResultTableView({ table, summary }: { table: ResultTable; summary: string | null }) {
  const { fields, rows, total = rows.length } = table;
  const [filter, setFilter] = useState("");
  // Undefined until a header is clicked; until then the rows keep the order they came in.
  const [sort, setSort] = useState<Sort>();
  const shownRows = arrangeRows(table, filter, sort).slice(0, MAX_ROWS);
  // Measured on the given rows, not on the filtered ones, so the caption stays put while the user
  // types. With 120 rows it says 50 of 120; with 30 rows and no larger total it isn't drawn.
  const atMost = Math.min(MAX_ROWS, rows.length);
  return (
    <>
      <Caption>{summary}</Caption>
      {rows.length >= MIN_ROWS_TO_FILTER && <SearchInput value={filter} placeholder="筛选结果" onChange={setFilter} />}
      {total > atMost && <Caption>{`仅展示前 ${atMost} 行，共 ${total} 行`}</Caption>}
      <Table>
        <TableHeader>
          <TableRow>
            {fields.map((field) => {
              // A column that isn't sorted starts ascending, and further clicks on it alternate
              // between the two orders. Clicking another column replaces the sort, so only one is
              // in force.
              const order = sort?.field === field ? sort.order : "none";
              const Icon = SORT_ICONS[order];
              return (
                <TableHead key={field} aria-sort={order}>
                  <button
                    type="button"
                    aria-label={`按 ${field} 排序`}
                    className="focus-ring flex h-7 items-center gap-1 rounded-sm"
                    onClick={() => setSort({ field, order: order === "ascending" ? "descending" : "ascending" })}
                  >
                    {field}
                    <Icon aria-hidden size={12} />
                  </button>
                </TableHead>
              );
            })}
          </TableRow>
        </TableHeader>
        <TableBody>
          {shownRows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no ids and hold no state
            <TableRow key={index}>
              {fields.map((field) => (
                <TableCell key={field} title={shortText(row[field])} className="max-w-80 truncate">
                  {shortText(row[field])}
                </TableCell>
              ))}
            </TableRow>
          ))}
          {shownRows.length === 0 && (
            <TableRow>
              <TableCell colSpan={fields.length} className="text-center text-muted-foreground">
                {rows.length === 0 ? "暂无结果" : "无匹配结果"}
              </TableCell>
            </TableRow>
          )}
        </TableBody>
      </Table>
    </>
  );
}

function arrangeRows({ fields, rows }: ResultTable, filter: string, sort: Sort | undefined): LooseRecord[] {
  const wanted = filter.trim().toLocaleLowerCase();
  // Only the table's own fields are searched, so a row can't match through a key that has no
  // column.
  const matches = (row: LooseRecord) =>
    fields.some((field) => cellText(row[field]).toLocaleLowerCase().includes(wanted));
  const found = wanted ? rows.filter(matches) : rows;
  if (!sort) return found;
  // Numeric collation puts "row 2" before "row 10". The compare getter returns a bound function,
  // so it can be used apart from its collator.
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  // As texts, 0.25 would come after 0.3, and -5 before -7.
  const ascending = (one: unknown, other: unknown) =>
    typeof one === "number" && typeof other === "number" ? one - other : compare(cellText(one), cellText(other));
  const sign = sort.order === "ascending" ? 1 : -1;
  // toSorted makes a copy, which matters because without a filter found is the caller's own array.
  // The sort is stable, so rows with equal cells keep their order in both directions.
  return found.toSorted((one, other) => sign * ascending(one[sort.field], other[sort.field]));
}
