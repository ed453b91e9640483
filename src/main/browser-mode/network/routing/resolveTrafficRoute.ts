import type { TrafficRoute, TrafficRoutingRule } from "@korvane/protocol";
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

/** The rules of each type by their normalized value. */
export type RuleMaps = Record<TrafficRoutingRule["type"], Map<string, TrafficRoutingRule>>;

const mapsOfConfigs = new WeakMap<RoutingConfig, RuleMaps>();

/** An exact rule decides, else the longest suffix. Without a rule or a pack, the store's own address is the safe road. */
export function resolveTrafficRoute(config: RoutingConfig | null, host: string): RouteDecision {
  const domain = normalizeRoutingDomain(host);
  const rule = config && domain ? findRule(mapsOfConfigs.get(config) ?? compile(config), domain) : undefined;
  return { action: rule?.action ?? "PROXY", ruleId: rule?.id ?? null };
}

/** For whoever has had every name in hand anyway. */
export function keepRuleMaps(config: RoutingConfig, maps: RuleMaps): void {
  mapsOfConfigs.set(config, maps);
}

function findRule(maps: RuleMaps, domain: string): TrafficRoutingRule | undefined {
  let rule = maps.DOMAIN.get(domain);
  for (const labels = domain.split("."); !rule && labels.length > 0; labels.shift()) {
    rule = maps.DOMAIN_SUFFIX.get(labels.join("."));
  }
  return rule;
}

function compile(config: RoutingConfig): RuleMaps {
  const maps: RuleMaps = { DOMAIN: new Map(), DOMAIN_SUFFIX: new Map() };
  for (const rule of config.rules) {
    const domain = normalizeRoutingDomain(rule.value);
    if (!domain) throw new RoutingError("INVALID_RULE_DOMAIN");
    if (!maps[rule.type].has(domain)) maps[rule.type].set(domain, rule);
  }
  keepRuleMaps(config, maps);
  return maps;
}
