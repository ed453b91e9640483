import { asRecord } from "#shared/looseRecords.ts";
import type { ToolArguments } from "../../../runtime/tools/toolArguments.ts";

/** Makes the short text of a call's line from its arguments; empty when there is nothing to show. */
export type Summarizer = (args: ToolArguments) => string;

export const LIST_SEPARATOR = "、";

export function isPresentValue(value: unknown): value is string | number {
  return typeof value === "string" ? value.trim() !== "" : Number.isFinite(value);
}

export function presentTexts(values: readonly unknown[]): string[] {
  return values.filter(isPresentValue).map((value) => String(value).trim());
}

export function firstText(...keys: string[]): Summarizer {
  return (args) => presentTexts(keys.map((key) => args[key]))[0] ?? "";
}

export function joinTexts(...keys: string[]): Summarizer {
  return (args) => presentTexts(keys.flatMap((key) => args[key])).join(LIST_SEPARATOR);
}

export function nestedFirstText(objectKey: string, ...keys: string[]): Summarizer {
  const summarize = firstText(...keys);
  return (args) => summarize(asRecord(args[objectKey]));
}

export function firstSummary(...summarizers: Summarizer[]): Summarizer {
  return (args) => summarizers.map((summarize) => summarize(args)).find(Boolean) ?? "";
}

export function joinSummaries(...summarizers: Summarizer[]): Summarizer {
  return joinedBy(" · ", ...summarizers);
}

function joinedBy(separator: string, ...summarizers: Summarizer[]): Summarizer {
  return (args) =>
    summarizers
      .map((summarize) => summarize(args))
      .filter(Boolean)
      .join(separator);
}

const marketplace = firstText("marketplace");
const asins = joinTexts("asin", "asins");

export const summarizeCoordinates = joinedBy(", ", firstText("x"), firstText("y"));
export const summarizeAsinScope = joinedBy(" 站点的 ASIN ", marketplace, asins);
export const summarizeCronTask = firstSummary(nestedFirstText("task", "name"), firstText("name"));

export const summarizeRankScope = joinedBy(" ", marketplace, asins, (args) => {
  const top = firstText("top", "limit", "count")(args);
  return top && `的 Top ${top}`;
});

export const summarizeMetric: Summarizer = ({ metric }) =>
  typeof metric === "string" ? metric.trim() : joinTexts("metrics")(asRecord(metric));

/** The tables of the query, or else the query without its literals. */
export const summarizeSql: Summarizer = (args) => {
  const sql = firstText("sql")(args);
  const tables = new Set(Array.from(sql.matchAll(/\b(?:from|join)\s+[`"]?([\w.]+)/gi), ([, table]) => table));
  if (tables.size > 0) return [...tables].join(LIST_SEPARATOR);
  return sql
    .replace(/'(?:[^']|'')*'/g, "'…'")
    .replace(/\s+/g, " ")
    .slice(0, 120);
};

export const pathBasename: Summarizer = ({ path }) => basenameOf(path);
export const summarizeUrl: Summarizer = (args) => hostAndPathOf(firstText("url", "targetUrl")(args));

export function basenameOf(path: unknown): string {
  return typeof path === "string" ? (path.split(/[/\\]/).findLast(Boolean) ?? "") : "";
}

/** Never the query or the credentials. */
export function hostAndPathOf(address: unknown): string {
  if (typeof address !== "string" || !URL.canParse(address)) return "";
  const { hostname, pathname } = new URL(address);
  return pathname === "/" ? hostname : hostname + pathname;
}
