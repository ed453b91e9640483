/*
 * Serves a company's routing rules as a numbered pack, and answers 304 to a client that already
 * holds the current one. Both routes go through `currentPack`, which compares the digest of the
 * rules with the edition last kept in `world.state.routingPacks`, so even a read can raise the
 * version.
 */
import { createHash } from "node:crypto";
import { canonicalRoutingText, routingRuleId } from "@korvane/protocol";
import { json } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import { BROWSER_MANAGEMENT } from "./stores.ts";

const BASE = `${BROWSER_MANAGEMENT}/traffic-routing`;

export const trafficRoutingService: Service = {
  name: "traffic-routing",
  host: "api",
  routes: {
    [`GET ${BASE}/version`]: forMember((call) => json({ version: currentPack(call).version })),
    [`GET ${BASE}/pack`]: forMember((call) => {
      const pack = currentPack(call);
      const etag = `"${pack.version}-${pack.sha256}"`;
      const answer = call.request.header("if-none-match") === etag ? { status: 304 } : json(pack);
      return { ...answer, headers: { ...answer.headers, etag } };
    }),
  },
};

/** The version rises here, so that it does however the rules were changed. */
function currentPack({ world, member: { company } }: MemberCall) {
  const { routingRules, routingPacks } = world.state;
  const rules = (routingRules[company] ?? []).map((rule) => ({ id: routingRuleId(rule), ...rule }));
  const content = { defaultAction: "PROXY", rules } as const;
  // The time of generation stays out of the hashed text, or every request would look like a
  // change.
  const text = [...canonicalRoutingText(content)].join("");
  const sha256 = createHash("sha256").update(text).digest("hex");
  const earlier = routingPacks[company];
  // Only the last edition is kept: if rules are served as version 1, changed and served as 2, then
  // changed back, they become version 3. A company without rules starts at version 1 with an empty
  // list.
  const edition =
    earlier?.sha256 === sha256
      ? earlier
      : { version: (earlier?.version ?? 0) + 1, generatedAt: world.isoNow(), sha256 };
  routingPacks[company] = edition;
  return { ...edition, ...content };
}
