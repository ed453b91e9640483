import { strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** "DIRECT" leaves from this computer, "PROXY" from the store's point of presence. */
export const TrafficRoute = z.enum(["DIRECT", "PROXY"]);
export type TrafficRoute = z.infer<typeof TrafficRoute>;

/** "DOMAIN" is the host itself, "DOMAIN_SUFFIX" the domain and every name below it. */
export const TrafficRoutingRule = strictRecord({
  id: z.string().min(1).max(255),
  action: TrafficRoute,
  type: z.enum(["DOMAIN", "DOMAIN_SUFFIX"]),
  value: z.string().min(1).max(253),
});
export type TrafficRoutingRule = z.infer<typeof TrafficRoutingRule>;

export function routingRuleId({ type, value }: Pick<TrafficRoutingRule, "type" | "value">): string {
  return `${type === "DOMAIN" ? "d" : "s"}:${value}`;
}

export function sortRoutingRules(rules: readonly TrafficRoutingRule[]): TrafficRoutingRule[] {
  return [...rules].sort((one, other) => (one.id < other.id ? -1 : 1));
}

/** So few that their copies and their text are gone before the garbage collector has to move them. */
const RULES_PER_PIECE = 500;

/** What a pack's digest is taken of, in pieces: the same text whatever the order of its rules and of their keys. */
export function* canonicalRoutingText(pack: { defaultAction: "PROXY"; rules: readonly TrafficRoutingRule[] }) {
  const rules = sortRoutingRules(pack.rules);
  yield `{"defaultAction":"${pack.defaultAction}","rules":[`;
  for (let start = 0; start < rules.length; start += RULES_PER_PIECE) {
    const piece = rules.slice(start, start + RULES_PER_PIECE);
    if (start > 0) yield ",";
    yield JSON.stringify(piece.map(({ id, type, value, action }) => ({ id, type, value, action }))).slice(1, -1);
  }
  yield "]}";
}
