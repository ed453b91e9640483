import { routingRuleId, type TrafficRoute, type TrafficRoutingRule } from "@korvane/protocol";
import { sortBy } from "es-toolkit";
import { normalizeRoutingDomain } from "./normalizeRoutingDomain.ts";
import { RoutingError } from "./RoutingError.ts";

export interface RoutingConfig {
  readonly version: number;
  readonly defaultAction: "PROXY";
  readonly rules: readonly Readonly<TrafficRoutingRule>[];
}

export interface RouteDecision {
  action: TrafficRoute;
  ruleId: string | null;
}

/** Normalized rules, sorted by type and value. A pack is sorted for its digest anyway; a map would cost as much again. */
type RuleIndex = readonly TrafficRoutingRule[];

const indexes = new WeakMap<RoutingConfig, RuleIndex>();

/** An exact rule decides, else the longest suffix. Without a rule or a pack, the store's own address is the safe road. */
export function resolveTrafficRoute(config: RoutingConfig | null, host: string): RouteDecision {
  const domain = normalizeRoutingDomain(host);
  const rule = config && domain ? findRule(indexes.get(config) ?? compile(config), domain) : undefined;
  return { action: rule?.action ?? "PROXY", ruleId: rule?.id ?? null };
}

/** For whoever has checked and sorted the rules already. */
export function keepRuleIndex(config: RoutingConfig, index: RuleIndex): void {
  indexes.set(config, index);
}

function findRule(index: RuleIndex, domain: string): TrafficRoutingRule | undefined {
  let rule = search(index, routingRuleId({ type: "DOMAIN", value: domain }));
  for (const labels = domain.split("."); !rule && labels.length > 0; labels.shift()) {
    rule = search(index, routingRuleId({ type: "DOMAIN_SUFFIX", value: labels.join(".") }));
  }
  return rule;
}

/** By halving. Of several rules with one key, the first. */
function search(index: RuleIndex, key: string): TrafficRoutingRule | undefined {
  let [low, high] = [0, index.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const rule = index[middle];
    if (rule && routingRuleId(rule) < key) low = middle + 1;
    else high = middle;
  }
  const found = index[low];
  return found && routingRuleId(found) === key ? found : undefined;
}

function compile(config: RoutingConfig): RuleIndex {
  const normalized = config.rules.map((rule) => {
    const value = normalizeRoutingDomain(rule.value);
    if (!value) throw new RoutingError("INVALID_RULE_DOMAIN");
    return { ...rule, value };
  });
  const index = sortBy(normalized, [routingRuleId]);
  keepRuleIndex(config, index);
  return index;
}
