/*
 * Answers a SELECT from a throwaway database in memory that is built anew at each call. The table
 * has to be filled before prepareModestQuery sees the text, because preparing a statement needs
 * the table to exist. The column names are read from the prepared statement, so they are known
 * even when no row matches. The database is closed whether the query succeeds or throws.
 */
import { closeDatabase, createDatabase, type Database } from "@korvane/db";
import { CAMPAIGN_TABLE, COLUMNS } from "./campaignCatalog.ts";
import { prepareModestQuery } from "./prepareModestQuery.ts";

export interface QueryRows {
  fields: string[];
  rows: Record<string, unknown>[];
}

const MARKETPLACES = ["US", "DE", "JP"];
const CAMPAIGNS = ["Kitchenware, exact", "Kitchenware, broad", "Garden hoses", "Brand defence"];
const DAYS = 30;
const DAY_MS = 86_400_000;

/** Runs a SELECT on sample figures of the thirty days before `now`, in a database that holds nothing else. */
export function queryCampaigns(sql: string, now: number): QueryRows {
  const database = createDatabase(":memory:");
  try {
    fill(database, now);
    const query = prepareModestQuery(database, sql);
    const fields = query.columns().map(({ name }) => name);
    // A row is an object keyed by column name, so of two columns with one name, as in "SELECT 1 AS
    // a, 2 AS a", the second would overwrite the first.
    if (new Set(fields).size < fields.length) throw new Error("Each column needs a name of its own.");
    return { fields, rows: query.all() };
  } finally {
    closeDatabase(database);
  }
}

function fill(database: Database, now: number): void {
  const { table_id: table } = CAMPAIGN_TABLE;
  database.exec(`CREATE TABLE ${table} (${COLUMNS.map(({ id, dataType }) => `${id} ${dataType}`)})`);
  // The values are bound by position, so the arguments of insert.run below must keep the order of
  // COLUMNS.
  const insert = database.prepare(`INSERT INTO ${table} VALUES (${COLUMNS.map(() => "?")})`);
  const campaigns = MARKETPLACES.flatMap((marketplace) => CAMPAIGNS.map((name) => [marketplace, name]));
  const today = Math.floor(now / DAY_MS);
  // Days are counted in UTC, and today is left out because it isn't over: the last row is dated
  // yesterday.
  for (let day = today - DAYS; day < today; day++) {
    const date = new Date(day * DAY_MS).toISOString().slice(0, 10);
    for (const [index, [marketplace, name]] of campaigns.entries()) {
      // Uneven, yet the same for a given day whenever it is asked for.
      const clicks = 60 + (Math.abs(day * 37 + index * 53) % 140);
      // Between 7% and 11% of the clicks become orders: 100 clicks at index 3 give 10.
      const orders = Math.round((clicks * (7 + (index % 5))) / 100);
      // Reckoned in whole cents and divided once at the end, so no rounding errors add up. At
      // index 0, 100 clicks cost 4,500 cents, stored as 45.
      const [costInCents, salesInCents] = [clicks * (45 + index * 4), orders * (2_499 + index * 150)];
      insert.run(date, marketplace, name, costInCents / 100, salesInCents / 100, orders, clicks);
    }
  }
}
