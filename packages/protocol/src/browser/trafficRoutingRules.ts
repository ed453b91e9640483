import * as z from "zod";
import { strictRecord } from "../checkKit.ts";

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

/** What a pack's digest is taken of: the same text whatever the order of its rules and of their keys. */
export function canonicalRoutingText(pack: { defaultAction: "PROXY"; rules: readonly TrafficRoutingRule[] }): string {
  const rules = pack.rules.map(({ id, type, value, action }) => ({ id, type, value, action }));
  rules.sort((one, other) => (one.id < other.id ? -1 : Number(one.id > other.id)));
  return JSON.stringify({ defaultAction: pack.defaultAction, rules });
}
