import { basename, join } from "node:path";
import { replaceFile } from "@korvane/files";
import { assistantMessageIdOf, type Check, nonBlankText, openRecord, z } from "@korvane/protocol";
import {
  defineTool,
  type Tool,
  type ToolScope,
  type ToolWork,
  type WorkResult,
} from "../../conversation/tools/Tool.ts";
import { failedOutput } from "../../conversation/tools/ToolOutput.ts";
import { CAMPAIGN_TABLE, COLUMNS, DIMENSIONS, METRICS } from "./campaignCatalog.ts";
import { type QueryRows, queryCampaigns } from "./queryCampaigns.ts";

const SERVICE_PAUSE_MS = 600;
/** A longer result is written to a file, which the pages turn page by page. */
const PREVIEW_ROWS = 20;

const idsOf = (items: { id: string }[]) => z.array(z.enum(items.map(({ id }) => id)));
const MetricQuestion = openRecord({
  metrics: idsOf(METRICS).min(1),
  dimensions: idsOf(DIMENSIONS).default([]),
  from: z.iso.date().default("0001-01-01"),
  to: z.iso.date().default("9999-12-31"),
});
const inDomain = openRecord({ domain: z.literal("advertising").default("advertising") });

/**
 * The metric and SQL tools of the data service, which isn't connected: the queries are real, the figures samples. They
 * hold nothing but the user's own figures and campaigns.
 */
export const dataServiceTools = (): Tool[] => [
  catalogTool("dunmere_list_metrics", "Lists the metrics that can be queried.", inDomain, listOf(METRICS)),
  catalogTool("dunmere_list_dimensions", "Lists what metrics can be grouped by.", inDomain, listOf(DIMENSIONS)),
  catalogTool("dunmere_sql_catalog", "Lists the tables that SQL can read.", openRecord({}), listOf([CAMPAIGN_TABLE])),
  catalogTool(
    "dunmere_sql_table",
    "Lists the columns of a table.",
    openRecord({ table_id: z.literal(CAMPAIGN_TABLE.table_id) }),
    { table: { ...CAMPAIGN_TABLE, columns: COLUMNS } },
  ),
  defineTool({
    name: "dunmere_metric_query",
    resultOrigin: "ours",
    description: "Works out metrics of the user's stores, grouped by dimensions, between two days.",
    args: openRecord({ metric: MetricQuestion }),
    prepare: ({ metric }, scope) => trackedQuery("metric", sqlFor(metric), scope),
  }),
  defineTool({
    name: "dunmere_sql_query",
    resultOrigin: "ours",
    description: "Runs one SELECT on one table, in SQLite's dialect, without joins, unions or subqueries.",
    args: openRecord({ sql: nonBlankText }),
    prepare: ({ sql }, scope) => trackedQuery("sql", sql, scope),
  }),
];

const listOf = (items: object[]) => ({ count: items.length, items });

function catalogTool(name: string, description: string, args: Check<unknown>, data: object): Tool {
  const work = async (): Promise<WorkResult> => ({ ok: true, data, shownAs: "table" });
  return defineTool({ name, description, resultOrigin: "ours", args, prepare: () => ({ work }) });
}

/** The check has let only our own names and well-formed days through. */
function sqlFor({ metrics, dimensions, from, to }: z.infer<typeof MetricQuestion>): string {
  const groups = [...new Set(dimensions)];
  const figures = METRICS.filter(({ id }) => metrics.includes(id)).map(
    ({ id, formula }) => `round(${formula}, 4) AS ${id}`,
  );
  return `SELECT ${[...groups, ...figures]} FROM ${CAMPAIGN_TABLE.table_id} WHERE date BETWEEN '${from}' AND '${to}'
    ${groups.length > 0 ? `GROUP BY ${groups} ORDER BY ${groups}` : "HAVING count(*) > 0"}`;
}

function trackedQuery(sourceType: "metric" | "sql", sql: string, scope: ToolScope): ToolWork {
  const { run, toolCallId } = scope;
  const { main, surroundings } = run.services;
  return {
    async work() {
      const startedAt = surroundings.now();
      await surroundings.pause(SERVICE_PAUSE_MS, run.signal);
      const result = await answerQuery(sql, scope).catch(failedOutput);
      run.signal.throwIfAborted();
      main.track("chat_realtime_source_used", {
        session_id: run.turn.sessionId,
        message_id: assistantMessageIdOf(run.turn.id),
        source_call_id: toolCallId,
        source_type: sourceType,
        source_provider: "dunmere",
        latency_ms: Math.max(0, Math.round(surroundings.now() - startedAt)),
        ...(result.ok ? { call_result: "success" } : { call_result: "failure", error_code: "QUERY_FAILED" }),
      });
      return result;
    },
  };
}

async function answerQuery(sql: string, { run, toolCallId, outputFolder }: ToolScope): Promise<WorkResult> {
  const { fields, rows } = queryCampaigns(sql, run.services.surroundings.now());
  const previewRows = rows.slice(0, PREVIEW_ROWS);
  const data = { fields, previewRows, dataRowCount: rows.length, emptyResult: rows.length === 0, isSampleData: true };
  if (rows.length <= PREVIEW_ROWS) return { ok: true, data, shownAs: "table" };
  const filePath = join(outputFolder, `query-${toolCallId.slice(-8)}.csv`);
  await replaceFile(filePath, csvOf({ fields, rows }));
  return { ok: true, data: { ...data, filePath, fileName: basename(filePath) }, files: [filePath], shownAs: "table" };
}

function csvOf({ fields, rows }: QueryRows): string {
  const cellOf = (value: unknown) => {
    const text = String(value ?? "");
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
  };
  const records = [fields, ...rows.map((row) => fields.map((field) => row[field]))];
  // Without the byte-order mark, spreadsheets misread Chinese.
  return `\uFEFF${records.map((record) => `${record.map(cellOf)}\r\n`).join("")}`;
}
