/*
 * Follows the skill of a connected application through the agent's own interface, without the
 * pages for it. The sign-in starts a sync whose events are checked in order, then the skill is
 * listed and used in a chat. When the service withdraws the authorization, a second sync has to
 * remove it again.
 */
import { chatRequest } from "@korvane/agent-core/testing";
import type { SkillSyncEvent } from "@korvane/protocol";
import { expect, test } from "vitest";
import { connect, envelopes, patiently, run } from "./chatInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";

test("an application's skill is synced after the sign-in, can be used, and goes with the authorization", async () => {
  const { page, services, signIn } = await launchKorvane({ env: { KORVANE_AGENT_SPEED: "0.02" } });
  const events = (): Promise<SkillSyncEvent[]> => page.heard("agentAPI.onSkillSyncEvent");
  const ends = async () => (await events()).filter(({ type }) => type === "skill.sync.completed");
  const control = (resource: string, action: string, params: object) =>
    page.call("agentAPI.control", { resource, action, params });
  // The result isn't used. The call comes before the sign-in so that the sync's first events are
  // heard too.
  await events();
  await signIn();
  await expect.poll(ends, patiently).toMatchObject([{ status: "success" }]);
  // Events without a skill code concern the whole sync and are kept; those of other skills are
  // dropped, since their number and order don't matter here.
  const ofOurs = (await events()).filter((event) => !("skillCode" in event) || event.skillCode === "vc-order-review");
  expect(ofOurs.map(({ type }) => type.replace("skill.sync.", ""))).toEqual(
    "started plan skill.started skill.completed completed".split(" "),
  );

  await connect({ page });
  const { skills = [] } = services.state().applications.c1?.AMAZON_VC ?? {};
  // The agent lists the skills in the reverse of the service's order.
  expect(await control("skill", "list", { scope: "AMAZON_VC" })).toMatchObject({
    data: skills.toReversed().map(({ skillCode, sha256 }) => ({ name: skillCode, skillCode, sha256, enabled: true })),
  });
  expect(await control("skill", "list", { scope: "NOTION" })).toMatchObject({ data: [] });
  expect(await control("skill", "get", { name: "skill-creator" })).toMatchObject({ data: { source: "Korvane" } });

  await run({ page }, chatRequest("skill vc-order-review"));
  expect(JSON.stringify(await envelopes({ page }))).toContain("# Purchase order review");

  services.patchState({ applications: { c1: { AMAZON_VC: { userAppStatus: "pending_authorization" } } } });
  await control("skillSync", "sync", { target: "all" });
  // The first sync's end is still among the events, so the second one makes two.
  await expect.poll(ends, patiently).toHaveLength(2);
  expect(await control("skill", "list", { scope: "AMAZON_VC" })).toMatchObject({ data: [] });
});
