import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { sumBy } from "es-toolkit";
import { expect, test } from "vitest";
import { freshHome, modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";
import { queryCampaigns } from "./queryCampaigns.ts";

const NOW = Date.parse("2025-06-02T08:00:00Z");

/** What the pages' result views get of each call, and what was tracked. */
async function play(...calls: Parameters<typeof modelCalling>) {
  const { agent, window } = await signedInAgent({ model: modelCalling(...calls), clock: () => NOW });
  const { sessionId } = await window.run("how are the ads doing?");
  const { messages } = await window.snapshot(sessionId);
  const results = messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool-result"));
  return {
    sessionId,
    results,
    shown: results.map(({ presentation }) => Object(presentation?.data)),
    tracked: agent.messages.all.flatMap((message) => ("event_name" in message ? message.properties : [])),
  };
}

test("whatever the catalogs list can be queried", async () => {
  const catalogs = await play(
    ["dunmere_list_metrics", { domain: "advertising" }],
    ["dunmere_list_dimensions", {}],
    ["dunmere_sql_catalog", {}],
    ["dunmere_sql_table", { table_id: "campaign_daily" }],
  );
  const [{ items: metrics }, { items: dimensions }, { items: tables }, { table }] = catalogs.shown;
  const ids = (items: { id: string }[]) => items.map(({ id }) => id);
  const { shown } = await play(
    ["dunmere_metric_query", { metric: { metrics: ids(metrics), dimensions: ids(dimensions) } }],
    ["dunmere_sql_query", { sql: `select * from ${tables[0].table_id};` }],
  );
  expect(catalogs.tracked).toEqual([]);
  expect(shown).toMatchObject([
    { fields: ids([...dimensions, ...metrics]), dataRowCount: 360 },
    { fields: ids(table.columns), dataRowCount: 360 },
  ]);
});

test("a long result lies whole in a CSV file, a short one only in its preview, and their figures agree", async () => {
  const lastWeek = { metrics: ["campaign_ad_orders"], from: "2025-05-26", to: "2025-06-01" };
  const { shown, results } = await play(
    ["dunmere_metric_query", { metric: { ...lastWeek, dimensions: ["date", "campaign_name"] } }],
    ["dunmere_metric_query", { metric: lastWeek }],
    ["dunmere_metric_query", { metric: { ...lastWeek, to: "2025-05-25" } }],
  );
  const [long, total, empty] = shown;
  const [header, ...lines] = readFileSync(long.filePath, "utf8").trimEnd().split("\r\n");
  expect(header).toBe("\uFEFFdate,campaign_name,campaign_ad_orders");
  expect(lines[2]).toMatch(/^2025-05-26,"Kitchenware, broad",\d+$/);
  expect([lines.length, long.dataRowCount, long.previewRows.length]).toEqual([28, 28, 20]);
  expect(results.map(({ artifacts }) => artifacts?.[0]?.fileName)).toEqual([long.fileName, undefined, undefined]);
  expect(total.previewRows).toEqual([{ campaign_ad_orders: sumBy(lines, (line) => Number(line.split(",").at(-1))) }]);
  expect(empty).toMatchObject({ emptyResult: true, previewRows: [] });
});

test("each query is tracked with its outcome, and never with its text", async () => {
  const { sessionId, results, tracked } = await play(
    ["dunmere_metric_query", { metric: { metrics: ["campaign_ad_acos"] } }],
    ["dunmere_sql_query", { sql: "select * from our_margins" }],
  );
  expect(results[1]).toMatchObject({ ok: false, errorText: "no such table: our_margins" });
  expect(tracked).toMatchObject([
    { session_id: sessionId, source_call_id: results[0]?.toolCallId, source_type: "metric", call_result: "success" },
    { source_type: "sql", source_provider: "dunmere", call_result: "failure", error_code: "QUERY_FAILED" },
  ]);
  expect(JSON.stringify(tracked)).not.toContain("our_margins");
});

test("a query can neither touch a file nor run without end", () => {
  const path = join(freshHome(), "stolen.sqlite");
  for (const sql of [
    `vacuum into '${path}'`,
    `select 1; attach '${path}' as other`,
    "select * from (with recursive n(i) as (select 1 union all select i + 1 from n) select count(*) from n)",
    "select count(*) from campaign_daily a, campaign_daily b, campaign_daily c, campaign_daily d",
    "select a + a as a from (select a + a as a from (select campaign_ad_cost as a from campaign_daily))",
    'select length("randomblob"/**/(1000 * campaign_ad_orders)) from campaign_daily',
    "select date as a from campaign_daily order by a || a",
    "select * from pragma_database_list",
  ]) {
    expect(() => queryCampaigns(sql, NOW), sql).toThrow();
  }
  expect(existsSync(path)).toBe(false);
});

test("an everyday query is run, unless one column would hide another", () => {
  const sql = `SELECT strftime('%Y-%m', date) AS month, upper(marketplace) AS site, count(DISTINCT campaign_name) AS n
    FROM campaign_daily WHERE campaign_name LIKE 'kitchen%' AND marketplace IN ('DE', 'JP') AND date > date('2025-05-31')
    GROUP BY 1, 2 HAVING coalesce(round(avg(campaign_ad_cost), 2), 0) > 0 ORDER BY site LIMIT 1`;
  expect(queryCampaigns(sql, NOW).rows).toEqual([{ month: "2025-06", site: "DE", n: 2 }]);
  expect(() => queryCampaigns("select 1 as n, 2 as n", NOW)).toThrow("name of its own");
});
