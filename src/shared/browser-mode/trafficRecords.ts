import { nonEmptyText, strictRecord, type TrafficRoute, z } from "@korvane/protocol";

/** The signed-in context that a routing pack belongs to. */
export const TrafficRoutingScope = strictRecord({
  accountId: nonEmptyText,
  companyId: nonEmptyText,
  revision: z.int().min(0),
});
export type TrafficRoutingScope = z.infer<typeof TrafficRoutingScope>;

/** "fallback": there is no pack, and everything goes through the point of presence. "mock": a fixed one. */
export type RoutingSource = "fallback" | "mock" | "remote";

export interface TrafficRoutingStatus {
  /** Grows with every change. */
  sequence: number;
  scope: TrafficRoutingScope | null;
  source: RoutingSource;
  version: number | null;
  lastSuccessAt: number | null;
  lastResult: "updated" | "unchanged" | "failed" | null;
  refreshing: boolean;
}

/** One plain request or tunnel of a store. */
export interface TrafficLogEntry {
  id: string;
  storeId: string;
  startedAt: number;
  endedAt: number | null;
  protocol: "HTTP" | "CONNECT";
  hostname: string;
  port: number;
  route: TrafficRoute;
  ruleId: string | null;
  ruleVersion: number | null;
  ruleSource: RoutingSource;
  status: "pending" | "completed" | "failed";
  statusCode: number | null;
  durationMs: number | null;
  sentBytes: number;
  receivedBytes: number;
  error: string | null;
}

export interface TrafficSummary {
  direct: number;
  proxy: number;
  failed: number;
}
