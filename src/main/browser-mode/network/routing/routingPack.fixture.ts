/*
 * Makes rules and packs for tests, with ids and digests computed to fit.
 */
import { routingRuleId, type TrafficRoutingRule } from "@korvane/protocol";
import { computeRoutingPackDigest, type TrafficRoutingPack } from "./validateRoutingPack.ts";

export function makeRule(value: string, changes: Partial<TrafficRoutingRule> = {}): TrafficRoutingRule {
  const rule = { type: "DOMAIN_SUFFIX", value, action: "DIRECT", ...changes } as const;
  // An id among the changes wins over the computed one, which lets a test make a rule whose id is
  // wrong.
  return { id: routingRuleId(rule), ...rule };
}

export function makePack(rules: TrafficRoutingRule[] = [], version = 1): TrafficRoutingPack {
  const content = { defaultAction: "PROXY" as const, rules };
  return { version, generatedAt: "2025-06-02T08:00:00Z", ...content, sha256: computeRoutingPackDigest(content) };
}
