import { createHash } from "node:crypto";
import {
  CheckError,
  canonicalRoutingText,
  checked,
  routingRuleId,
  strictRecord,
  TrafficRoutingRule,
} from "@korvane/protocol";
import * as z from "zod";
import { normalizeRoutingDomain } from "./normalizeRoutingDomain.ts";
import { RoutingError } from "./RoutingError.ts";
import { keepRuleMaps, type RoutingConfig, type RuleMaps } from "./resolveTrafficRoute.ts";

export const PackVersion = z.int().positive();

const TrafficRoutingPack = strictRecord({
  version: PackVersion,
  generatedAt: z.iso.datetime(),
  defaultAction: z.literal("PROXY"),
  // Counted before they are looked at.
  rules: z.array(z.unknown()).max(50_000).pipe(z.array(TrafficRoutingRule)),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});
export type TrafficRoutingPack = z.infer<typeof TrafficRoutingPack>;

const UNPAIRED_SURROGATE = /\p{Surrogate}/u;

/** The traffic of every store stands still while this runs, so each name is looked at once: for check and maps alike. */
export function validateRoutingPack(given: unknown): { pack: TrafficRoutingPack; config: RoutingConfig } {
  const pack = checked(TrafficRoutingPack, given);
  const { version, defaultAction, rules } = pack;
  const maps: RuleMaps = { DOMAIN: new Map(), DOMAIN_SUFFIX: new Map() };
  for (const rule of rules) {
    const domain = normalizeRoutingDomain(rule.value);
    if (domain !== rule.value || rule.id !== routingRuleId(rule)) throw refusalOf(rule, domain);
    maps[rule.type].set(domain, Object.freeze(rule));
  }
  const hasIdTwice = maps.DOMAIN.size + maps.DOMAIN_SUFFIX.size < rules.length;
  if (hasIdTwice) throw new RoutingError("INVALID_RULE");
  if (computeRoutingPackDigest(pack) !== pack.sha256) throw new RoutingError("INVALID_DIGEST");
  const config = Object.freeze({ version, defaultAction, rules: Object.freeze(rules) });
  keepRuleMaps(config, maps);
  return { pack, config };
}

export function computeRoutingPackDigest(pack: Pick<RoutingConfig, "defaultAction" | "rules">): string {
  return createHash("sha256").update(canonicalRoutingText(pack)).digest("hex");
}

function refusalOf(rule: TrafficRoutingRule, domain: string | undefined): Error {
  if (UNPAIRED_SURROGATE.test(rule.id)) return new CheckError([{ path: ["rules"], message: "Invalid Unicode" }]);
  return domain ? new RoutingError("INVALID_RULE") : new CheckError([{ path: ["rules"], message: "Invalid domain" }]);
}
