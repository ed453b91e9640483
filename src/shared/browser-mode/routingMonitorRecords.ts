import { strictRecord, TrafficRoute, TrafficRoutingRule, z } from "@korvane/protocol";
import type { TrafficRoutingScope, TrafficRoutingStatus, TrafficSummary } from "./trafficRecords.ts";

/** As the traffic monitor gets it. Its `sequence` counts the pushes to that window. */
export interface MonitoredRoutingStatus extends TrafficRoutingStatus {
  traffic: TrafficSummary;
}

export const MAX_RULES_SEARCH_LENGTH = 255;
export const RULES_PAGE_SIZE = 100;

export const RoutingRulesQuery = strictRecord({
  /** Looked for in a rule's domain and id. */
  search: z.string().max(MAX_RULES_SEARCH_LENGTH),
  action: z.enum(["all", ...TrafficRoute.options]),
  type: z.enum(["all", ...TrafficRoutingRule.shape.type.options]),
  offset: z.int().min(0).max(50_000),
  limit: z.int().min(1).max(RULES_PAGE_SIZE),
});
export type RoutingRulesQuery = z.infer<typeof RoutingRulesQuery>;

export interface RoutingRulesPage {
  scope: TrafficRoutingScope | null;
  version: number | null;
  defaultAction: "PROXY";
  /** In the pack. */
  totalRules: number;
  /** Of those that the query matches. */
  total: number;
  offset: number;
  rules: TrafficRoutingRule[];
}
