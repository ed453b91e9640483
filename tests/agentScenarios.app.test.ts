/*
 * Plays all of the agent's scripted scenarios at once and checks that each session reads the same
 * wherever it is shown. The thread is built in two ways, from the events heard live and from the
 * stored messages, and the two must agree. The stored snapshots then serve as the measure for a
 * second window, a reload and a restart. Sessions stay in the order of their requests, which is
 * how a scenario's result is found again by the position of its word.
 */
import { chatRequest, liveThread, pluginSetupRequest, SCENARIO_WORDS, storedThread } from "@korvane/agent-core/testing";
import { buildPlanReviewRequest, type ChatRequestMessage, planReviewRequestId } from "@korvane/protocol";
import { expect, test } from "vitest";
import { answerAll, connect, envelopes, lastWordOf, run, snapshot } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

const withSkill = (skillId: string) =>
  chatRequest("Set this up for me", { requestedSkills: [{ id: skillId, skillId, order: 1 }] });

/** The words first, then the skills that pick a scenario. */
const everyScenario = () => [
  ...SCENARIO_WORDS.map((word) => chatRequest(word)),
  ...["create-cron", "skill-creator", "bi-dashboard"].map(withSkill),
  ...["feishu", "dingtalk"].map((name) => pluginSetupRequest(`${name}-cli-setup-crossplatform`, "Install it")),
];

/** Sends the request and does what its cards ask: answers them, or edits the plan and approves it. */
async function play(app: Korvane, request: ChatRequestMessage): Promise<string> {
  // Cards come first: the plan is read from the snapshot after they have been answered.
  const { sessionId } = await answerAll(app, await run(app, request));
  const { planReview } = (await snapshot(app, sessionId)).detail;
  if (planReview) {
    // The edit is written before the approval is sent, since the work that follows the approval is
    // to use the edited plan.
    const decision = buildPlanReviewRequest(sessionId, planReview.interaction.id, { action: "approve" });
    await app.page.call("desktopAPI.plan.write", sessionId, "# Edited in the tab\n");
    await app.page.call("agentAPI.chat.resolvePlanReview", decision);
    // The approval runs as a request of its own, whose id comes from the decision's key. Without
    // this wait, the snapshots could catch the plan half done.
    await lastWordOf(app, planReviewRequestId(decision.idempotencyKey));
  }
  return sessionId;
}

test("every scenario does its work, and gives the same thread live, in a second window, after a reload and after a restart", async () => {
  const app = await connect(await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } }));
  const requests = everyScenario();
  // The runs overlap, but Promise.all gives the ids in the order of the requests and not in the
  // order in which they finish.
  const sessionIds = await Promise.all(requests.map((request) => play(app, request)));
  const shownBy = async (shown: Pick<Korvane, "page">) => {
    // Takes just the parts that must be the same everywhere, and leaves out the position in the
    // stream.
    const snapshots = await Promise.all(sessionIds.map((sessionId) => snapshot(shown, sessionId)));
    return snapshots.map(({ detail, messages, turns, subAgentSessions }) => ({
      detail,
      messages,
      turns,
      subAgentSessions,
    }));
  };
  const heard = await envelopes(app);
  const stored = await shownBy(app);
  // The events of all sessions arrive mixed together, so each thread is built from its own.
  const live = sessionIds.map((id) => liveThread(heard.filter(({ sessionId }) => sessionId === id)));
  expect(live).toEqual(stored.map(({ messages }) => storedThread(messages)));
  // The scenario "fail" is there to fail; each other one must complete.
  expect(stored.map(({ detail }) => detail.status)).toEqual(
    requests.map(({ input }) => (input === "fail" ? "failed" : "completed")),
  );
  // Shows that the approved plan was the edited one, not the agent's first draft.
  expect(JSON.stringify(live[SCENARIO_WORDS.indexOf("plan")])).toContain("Edited in the tab");
  const calls = live.flatMap((thread) => Object.values(thread).flat()).filter(({ type }) => type === "tool-call");
  const namesOf = (matches: (status: unknown) => boolean) =>
    calls.filter(({ status }) => matches(status)).map(({ name }) => name);
  // The operation that is rejected, and the sub-agent that is meant to fail.
  expect(namesOf((status) => status !== "succeeded")).toEqual(["tool_action", "spawn_agent"]);
  // Other tools may have succeeded as well; these must be among them, in whatever order.
  expect(namesOf((status) => status === "succeeded")).toEqual(
    expect.arrayContaining("memory_save cron skill board_publish plugin_setup bm_screenshot mcp_setup".split(" ")),
  );

  await app.page.call("browserModeAPI.openTrafficMonitor");
  // The second window heard none of the runs live, so what it shows comes from the store alone.
  expect(await shownBy(await connect({ page: app.test.page(1) }))).toEqual(stored);
  await app.page.reload();
  expect(await shownBy(await connect(app))).toEqual(stored);
  const restarted = await connect(await app.restart());
  expect(await shownBy(restarted)).toEqual(stored);

  // Two questions about one session at once get each their own answer.
  const planId = sessionIds[SCENARIO_WORDS.indexOf("plan")] ?? "";
  // The two questions differ only in the limit, so a mixed-up or shared answer would show in the
  // counts: two turns for the whole session, one for the limited range.
  const ranges = await Promise.all([snapshot(restarted, planId), snapshot(restarted, planId, { turnLimit: 1 })]);
  expect(ranges.map(({ turns }) => turns.length)).toEqual([2, 1]);
  expect(reportedCodes(restarted)).toEqual([]);
}, 150_000);
