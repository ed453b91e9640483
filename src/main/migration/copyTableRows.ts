import type { Database } from "@korvane/db";

interface Column {
  name: string;
  /** 0 outside the primary key. */
  pk: number;
  notnull: number;
  dflt_value: string | null;
}

export interface RowCopy {
  /** By column, for every row. */
  overrides?: Record<string, string>;
  /** A condition on the source's rows, with its one parameter. */
  filter?: { where: string; value: string };
}

/** Copies what both tables know, and leaves out rows that are there already. Returns how many have come. */
export function copyTableRowsByColumnIntersection(
  source: Database,
  target: Database,
  table: string,
  { overrides = {}, filter }: RowCopy = {},
): number {
  const columns = copyableColumns(source, target, table, overrides);
  if (columns.length === 0) return 0;
  const offered = new Set(columnsOf(source, table).map(({ name }) => name));
  const read = columns.filter(({ name }) => offered.has(name)).map(({ name }) => quoted(name));
  const select = `SELECT ${read.join(", ") || "1"} FROM ${quoted(table)}${filter ? ` WHERE ${filter.where}` : ""}`;
  // Where we want a value and the source may have none, the row would be left out for that.
  const values = columns.map(({ dflt_value }) => (dflt_value === null ? "?" : `ifnull(?, ${dflt_value})`));
  const names = columns.map(({ name }) => quoted(name));
  const insert = target.prepare(
    `INSERT OR IGNORE INTO ${quoted(table)} (${names.join(", ")}) VALUES (${values.join(", ")})`,
  );

  let inserted = 0;
  const rows = source.prepare<string[], Record<string, unknown>>(select).iterate(...(filter ? [filter.value] : []));
  for (const row of rows) {
    inserted += insert.run(columns.map(({ name }) => overrides[name] ?? row[name])).changes;
  }
  return inserted;
}

/** None when a table is missing, or the source lacks a column that the target can't do without. */
export function copyableColumns(
  source: Database,
  target: Database,
  table: string,
  overrides: Record<string, string> = {},
): Column[] {
  const offered = new Set([...columnsOf(source, table).map(({ name }) => name), ...Object.keys(overrides)]);
  const columns = columnsOf(target, table);
  const isNeeded = ({ pk, notnull, dflt_value }: Column) => pk > 0 || (notnull === 1 && dflt_value === null);
  if (columnsOf(source, table).length === 0) return [];
  if (columns.some((column) => isNeeded(column) && !offered.has(column.name))) return [];
  return columns.filter(({ name }) => offered.has(name));
}

function columnsOf(database: Database, table: string): Column[] {
  return database.prepare<[string], Column>("SELECT * FROM pragma_table_info(?)").all(table);
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
