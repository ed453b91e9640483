/*
 * Checks a pack from outside and makes the frozen config that resolveTrafficRoute() decides by.
 * The outer form comes first, then each rule, then repeated ids and last the digest. The sorted
 * rules serve for the repeated ids and the digest, and are then kept as the config's index, so
 * that the first look-up needn't normalize and sort them again. A failure at any step throws
 * before an index is kept.
 */
import { createHash } from "node:crypto";
import {
  canonicalRoutingText,
  checked,
  routingRuleId,
  sortRoutingRules,
  strictRecord,
  TrafficRoutingRule,
  z,
} from "@korvane/protocol";
import { normalizeRoutingDomain } from "./normalizeRoutingDomain.ts";
import { RoutingError } from "./RoutingError.ts";
import { keepRuleIndex, type RoutingConfig } from "./resolveTrafficRoute.ts";

export const PackVersion = z.int().positive();

const PackForm = strictRecord({
  version: PackVersion,
  generatedAt: z.iso.datetime(),
  defaultAction: z.literal("PROXY"),
  rules: z.array(z.unknown()).max(50_000),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});
export type TrafficRoutingPack = Omit<z.infer<typeof PackForm>, "rules"> & Pick<RoutingConfig, "rules">;

/**
 * Applied only to rules that isSoundRule() has refused. With the u flag a proper surrogate pair
 * counts as one character, so only a lone half is found.
 */
const RuleForm = TrafficRoutingRule.extend({
  id: TrafficRoutingRule.shape.id.refine((id) => !/\p{Surrogate}/u.test(id), "Invalid Unicode"),
  value: TrafficRoutingRule.shape.value.refine(normalizeRoutingDomain, "Invalid domain"),
});

/** The traffic of every store stands still while this runs, so each rule is looked at once, and by hand. */
export function validateRoutingPack(given: unknown): { pack: TrafficRoutingPack; config: RoutingConfig } {
  const form = checked(PackForm, given);
  const rules = form.rules.map((rule) => {
    if (!isSoundRule(rule)) {
      // Tells a rule of the wrong form from one that is only spelled wrongly.
      checked(RuleForm, rule);
      throw new RoutingError("INVALID_RULE");
    }
    // Freezes the given object itself, not a copy.
    return Object.freeze(rule);
  });
  const sorted = sortRoutingRules(rules);
  // Once sorted, equal ids are neighbours, so one pass finds them. The last rule is compared with
  // undefined.
  const hasIdTwice = sorted.some(({ id }, place) => id === sorted[place + 1]?.id);
  if (hasIdTwice) throw new RoutingError("INVALID_RULE");
  const { version, defaultAction } = form;
  const config = Object.freeze({ version, defaultAction, rules: Object.freeze(rules) });
  if (computeRoutingPackDigest({ defaultAction, rules: sorted }) !== form.sha256)
    throw new RoutingError("INVALID_DIGEST");
  keepRuleIndex(config, sorted);
  return { pack: { ...form, rules }, config };
}

/**
 * Version and time of making don't count, so packs that differ only in these have the same digest.
 */
export function computeRoutingPackDigest(pack: Pick<RoutingConfig, "defaultAction" | "rules">): string {
  const hash = createHash("sha256");
  for (const piece of canonicalRoutingText(pack)) hash.update(piece);
  return hash.digest("hex");
}

function isSoundRule(given: unknown): given is TrafficRoutingRule {
  // Null and undefined become an empty object, which fails the count of keys instead of throwing.
  // Exactly four keys, of which all four are checked, leave no room for an extra one.
  const rule = Object(given);
  return (
    Object.keys(rule).length === 4 &&
    (rule.action === "DIRECT" || rule.action === "PROXY") &&
    (rule.type === "DOMAIN" || rule.type === "DOMAIN_SUFFIX") &&
    typeof rule.value === "string" &&
    rule.value === normalizeRoutingDomain(rule.value) &&
    rule.id === routingRuleId(rule)
  );
}
