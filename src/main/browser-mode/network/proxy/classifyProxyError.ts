/*
 * Turns whatever was thrown on the way to a host into a small record of name, code, category and
 * upstream status. The error and its causes are walked until one of them has a code. That code,
 * the stage and a status then choose the category, and the stage's own category is the last
 * resort.
 */
import { causesOf, summarizeError } from "#shared/logging/summarizeError.ts";

export type NetworkStage = "route_connect" | "http_forward" | "upstream_response" | "tunnel";

const MAX_LEVELS = 5;

const CATEGORY_OF_STAGE: Record<NetworkStage, string> = {
  tunnel: "tunnel",
  upstream_response: "upstream_response",
  route_connect: "connect",
  http_forward: "network",
};

/** What may be told of a failure: never its message, which can hold an address. */
export function classifyProxyError(error: unknown, stage: NetworkStage, statusCode?: number) {
  let errorCode: string | null = null;
  let upstreamStatusCode: number | null = null;
  for (const level of [error, ...causesOf(error)].slice(0, MAX_LEVELS)) {
    const status = Object(level).statusCode;
    // The first whole-number status stays, even from a level without a code. Levels behind the
    // first code aren't looked at.
    if (Number.isInteger(status)) upstreamStatusCode ??= status;
    errorCode = summarizeError(level).errorCode;
    if (errorCode) break;
  }
  return {
    errorName: error instanceof Error ? summarizeError(error).errorName : "Error",
    errorCode,
    errorCategory: categoryOf(errorCode ?? "", stage, upstreamStatusCode ?? statusCode ?? 0),
    upstreamStatusCode,
  };
}

function categoryOf(code: string, stage: NetworkStage, status: number): string {
  if (code === "POP_HTTP_STATUS") return "pop_connect";
  if (code === "HTTP_STATUS" || (stage === "upstream_response" && status >= 500)) return "upstream_http";
  if (code === "ROUTING_CONTEXT_CHANGED") return "routing";
  // This must come before the next check: DNS_LOOKUP_TIMEOUT contains TIMEOUT too, and would end
  // up as "timeout".
  if (["ENOTFOUND", "EAI_AGAIN", "DNS_LOOKUP_TIMEOUT"].includes(code)) return "dns";
  if (code.includes("TIMEOUT") || code === "ETIMEDOUT") return "timeout";
  if (code === "ECONNREFUSED") return "connection_refused";
  if (code === "ECONNRESET") return "connection_reset";
  if (code.startsWith("ERR_TLS") || (code.startsWith("ERR_SSL") && stage === "route_connect")) return "tls";
  return CATEGORY_OF_STAGE[stage];
}
