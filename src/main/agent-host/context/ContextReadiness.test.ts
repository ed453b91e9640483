/*
 * Plays an agent against a real host and checks when pages may use its context. The played agent
 * posts events and answers requests by hand or through `serve`, while `session` stands for what
 * the user has committed. Most tests compare the readiness broadcasts in order, and the generation
 * in each shows that nothing opened or closed in between. Later tests cover a failing or overtaken
 * start, the retries, and the routing of the other agent events.
 */
import type { ContextLifecycleEvent } from "@korvane/protocol";
import { expect, test } from "vitest";
import { ACME, BOLT, hostAgent } from "../hostedAgent.fixture.ts";
import { LOAD_ERROR, type PlayedAgent, TIMESTAMP } from "../playedAgent.fixture.ts";

type Hosted = Awaited<ReturnType<typeof hostAgent>>;

/** What the windows heard, as "generation company-or-reason". */
const story = ({ broadcasts }: Hosted) =>
  broadcasts("agent:context-ready").map(
    ({ contextLifecycleGeneration, ready, agentContext, reason }) =>
      `${contextLifecycleGeneration} ${ready ? Object(agentContext).companyId : reason}`,
  );
/**
 * A separate channel from the readiness broadcasts, so the tests can check that both open
 * together.
 */
const readyEvents = ({ broadcasts }: Hosted) => broadcasts("agent:gateway").filter(({ type }) => type === "ready");

/**
 * Leaves a host at generation 1 with ACME open, which is why later changes count from 2.
 */
async function hostReadyAgent() {
  const hosted = await hostAgent();
  await hosted.agent().start();
  return hosted;
}

test("the context opens with the agent's event and then the token, not before", async () => {
  const hosted = await hostAgent();
  const { host, agent, page, onContextReady } = hosted;
  await agent().post({ type: "ready" });
  await agent().announceReady(ACME);
  await agent().answer({ status: "switched", context: ACME });
  // The context is committed and loaded, but its token is still unanswered, so confirming must
  // open nothing.
  host.confirmCommittedContext();
  expect(agent().unanswered).toMatchObject([{ params: { accessToken: "token", expectedContext: ACME } }]);
  expect([story(hosted), agent().ports, readyEvents(hosted)]).toEqual([[], [], []]);

  await agent().answer({ status: "updated" });
  // Nothing is pending once the context is open. Neither a repeated confirmation nor a refreshed
  // token may therefore open it again, which would show as a generation 2.
  host.confirmCommittedContext();
  void host.updateToken({ accessToken: "refreshed", expectedContext: ACME });
  await agent().serve();

  expect(story(hosted)).toEqual(["1 acme"]);
  expect([agent().ports.length, readyEvents(hosted).length, onContextReady.mock.calls.length]).toEqual([1, 1, 1]);
  expect(await page.call("agentAPI.getContextState")).toEqual({
    state: "running",
    pid: host.supervisor.getCurrentPid(),
    contextReady: true,
    agentContext: ACME,
    contextLifecycleGeneration: 1,
  });
});

const token = { accessToken: "token", expectedContext: ACME };

// Each case breaks one condition of the binding: the token itself, the context it names, the
// agent's answer, or what holds when the answer comes. In the last two the agent does take the
// token, but the session has left the context or a newer candidate has replaced the one the token
// was sent for.
test.each<{ name: string; update?: object; result?: object; meanwhile?(hosted: Hosted): unknown }>([
  { name: "is missing", update: { accessToken: null } },
  { name: "names no context", update: { expectedContext: undefined } },
  { name: "names another context", update: { expectedContext: BOLT } },
  { name: "is refused", result: { status: "failed", error: LOAD_ERROR } },
  { name: "is overtaken by a sign-out", meanwhile: ({ session }) => Object.assign(session, { context: null }) },
  { name: "was sent before the context was loaded anew", meanwhile: ({ agent }) => agent().announceReady(ACME) },
])("a token that $name opens nothing, and a good one after it does", async ({ update, result, meanwhile }) => {
  const hosted = await hostAgent();
  const { host, agent, session } = hosted;
  session.transition = new Promise(() => {});
  await agent().announceReady(ACME);
  // Not awaited yet, so that `meanwhile` runs between the request and its answer.
  const updating = host.updateToken({ ...token, ...update });
  await meanwhile?.(hosted);
  await agent().answer(result ?? { status: "updated" });
  expect(await updating).toMatchObject(result ?? { status: "updated" });
  // Undoes the sign-out of that one case. In all cases the context is now committed, so only the
  // missing token keeps it closed.
  session.context = ACME;
  host.confirmCommittedContext();
  expect(story(hosted)).toEqual([]);

  // Sent twice on purpose: the first token starts the binding, and the second finds it under way
  // and is merely passed on. A single "1 acme" proves that two answers don't open the context
  // twice.
  void host.updateToken(token);
  void host.updateToken(token);
  await agent().serve();
  expect(story(hosted)).toEqual(["1 acme"]);
});

test("a company switch opens only once the session has committed it", async () => {
  const hosted = await hostReadyAgent();
  const { host, agent, session, companySwitchDiagnostics } = hosted;
  session.transition = new Promise(() => {});
  companySwitchDiagnostics.current.mockReturnValue({ targetCompanyId: "bolt" });
  // Drops the records of the first opening, so that only those of the switch are compared below.
  companySwitchDiagnostics.record.mockClear();
  const bindToken = () => Promise.all([host.updateToken({ ...token, expectedContext: BOLT }), agent().serve()]);
  await Promise.all([host.switchContext(BOLT), agent().serve()]);
  // The agent takes this token while the session still holds ACME, so it binds nothing. That is
  // why a second one has to follow the commit.
  await bindToken();
  host.confirmCommittedContext();
  expect(host.isContextReady()).toBe(false);

  session.context = BOLT;
  await bindToken();
  // Leaving ACME takes generation 2 and opening BOLT takes 3. The early confirmation took none and
  // left only the "ready_match" record with `readyMatched: false`.
  expect(story(hosted)).toEqual(["1 acme", "2 context.switch.unloaded", "3 bolt"]);
  expect(companySwitchDiagnostics.record.mock.calls).toMatchObject([
    ["context.switch.ready", { agentPhase: "ready", runtimeInstanceId: "runtime-bolt" }],
    ["ready_match", { agentContext: BOLT, committedContext: ACME, readyMatched: false }],
    ["port_allocate", { contextLifecycleGeneration: 3 }],
  ]);
});

/**
 * Fields of a failure that left the agent serving its old context.
 */
const stillOnAcme = { phase: "ready", currentContext: ACME } as const;

test.each<[ContextLifecycleEvent["type"], Partial<ContextLifecycleEvent>, boolean, boolean, number]>([
  // event, its fields, ends a ready context, is announced while not ready, rolls an import back
  ["context.switch.started", {}, false, false, 0],
  ["context.switch.preparing_failed", stillOnAcme, false, true, 0],
  ["context.switch.failed", stillOnAcme, false, false, 1],
  ["context.switch.failed", {}, true, true, 1],
  ["context.switch.unloaded", {}, true, true, 0],
  ["context.unload.completed", {}, true, true, 0],
  ["context.unload.failed", stillOnAcme, false, false, 0],
  ["context.unload.failed", {}, true, true, 0],
])("readiness after %s %j", async (type, fields, endsContext, isAlwaysAnnounced, rollbacks) => {
  // The same event is played to two hosts, as a failure that leaves an open context alone may
  // still have to be told to pages that wait for a first one. "context.switch.preparing_failed" is
  // such a case: silent here, but announced as generation 1 below.
  const ready = await hostReadyAgent();
  await ready.agent().announce(type, fields);
  expect(story(ready)).toEqual(endsContext ? ["1 acme", `2 ${type}`] : ["1 acme"]);
  expect(ready.onContextFailed).toHaveBeenCalledTimes(rollbacks);

  const starting = await hostAgent();
  await starting.agent().announce(type, fields);
  expect(story(starting)).toEqual(isAlwaysAnnounced ? [`1 ${type}`] : []);
});

// The last column names the part of the start that gets reported. A sign-out or a quit ends the
// start just as well but is no failure, so its list is empty.
test.each<[string, (agent: PlayedAgent, hosted: Hosted) => Promise<unknown>, string[]]>([
  ["the switch fails", (agent) => agent.answer({ status: "failed", error: LOAD_ERROR }), ["CONTEXT"]],
  ["the agent loads another context", (agent) => agent.answer({ status: "switched", context: BOLT }), ["CONTEXT"]],
  ["the switch is never answered", (_agent, { pass }) => pass(30_000), ["CONTEXT"]],
  [
    "the token is refused",
    (agent) =>
      agent.answer({ status: "noop", context: ACME }).then(() => agent.answer({ status: "failed", error: LOAD_ERROR })),
    ["TOKEN"],
  ],
  [
    "the user signs out meanwhile",
    (agent, { session }) => {
      session.context = null;
      return agent.serve();
    },
    [],
  ],
  ["the application quits meanwhile", (_agent, { host }) => host.shutdown(), []],
])("the start ends without a ready context when %s", async (_name, play, failures) => {
  const hosted = await hostAgent();
  await hosted.agent().post({ type: "ready" });
  await play(hosted.agent(), hosted);
  expect(hosted.reportedCodes()).toEqual(failures.map((what) => `AGENT_STARTUP_${what}_FAILED`));
  expect([story(hosted), readyEvents(hosted)]).toEqual([[], []]);
});

test("a context that won't load is told once, tried ever more slowly, and opens as soon as it does", async () => {
  const hosted = await hostAgent();
  const { agent, pass, broadcasts } = hosted;
  await agent().post({ type: "ready" });
  // The wait doubles from one second and stays at 16 seconds, which the repeated last value
  // checks.
  for (const waitMs of [1000, 2000, 4000, 8000, 16_000, 16_000]) {
    await agent().announce("context.switch.failed");
    await agent().answer({ status: "failed", error: LOAD_ERROR });
    // One millisecond short of the wait nothing may have been sent; the next one must bring the
    // request.
    await pass(waitMs - 1);
    expect(agent().unanswered).toEqual([]);
    await pass(1);
    expect(agent().unanswered).toMatchObject([{ action: "switchContext", params: ACME }]);
  }
  await agent().serve();
  // Far longer than the longest wait, so a retry left over after the success would show up as an
  // unanswered request.
  await pass(60_000);

  expect([hosted.host.isContextReady(), agent().unanswered]).toEqual([true, []]);
  // Six equal failures make one broadcast, because an unchanged trouble isn't sent again. The null
  // tells the windows that it has passed.
  expect(broadcasts("agent:trouble")).toEqual([{ kind: "load-failed", detail: LOAD_ERROR.message }, null]);
  expect(hosted.reportedCodes()).toEqual(["AGENT_STARTUP_CONTEXT_FAILED"]);
});

test("an agent that turns up in another context is led back at once", async () => {
  const hosted = await hostReadyAgent();
  // No switch was asked for here: the agent drops ACME and loads BOLT by itself while the session
  // stays on ACME.
  await hosted.agent().announce("context.switch.unloaded");
  await hosted.agent().announceReady(BOLT);
  await hosted.agent().serve();
  expect(hosted.host.getContextReadiness().agentContext).toEqual(ACME);
});

test.each(["before", "after"])("the start gives way to a switch that begins %s the agent's ready", async (moment) => {
  const hosted = await hostAgent();
  const { session, host } = hosted;
  const agent = hosted.agent();
  if (moment === "after") await agent.post({ type: "ready" });
  // The session commits BOLT only after the agent has switched, and the transition lasts until the
  // token is through. The start has to wait for it instead of loading the context it saw first.
  session.transition = host.switchContext(BOLT).then(async () => {
    session.context = BOLT;
    await host.updateToken({ accessToken: "token", expectedContext: BOLT });
  });
  if (moment === "before") await agent.post({ type: "ready" });
  await agent.serve();

  const requests = agent.received.flatMap(({ payload }) => (payload ? JSON.stringify(payload) : []));
  // With "after", the start has already sent one request for ACME before the switch began, so that
  // one is skipped. No later request may name ACME, or the agent would be pulled back.
  expect(requests.slice(moment === "after" ? 1 : 0).join()).not.toContain(ACME.companyId);
  expect([host.getContextReadiness().agentContext, hosted.reportedCodes()]).toEqual([BOLT, []]);
});

test("plugin events reach the pages only from the runtime that serves the committed context", async () => {
  const { agent, session, broadcasts } = await hostReadyAgent();
  const event = { type: "plugin.state_changed", name: "lark", timestamp: TIMESTAMP, state: "installed" };
  const postFrom = (runtimeInstanceId: string) =>
    agent().post({ event: "supervisor.plugin-event", payload: { event, runtimeInstanceId } });
  await postFrom("runtime-acme");
  // Of the four events only the first passes. This one names another runtime, the next names none,
  // and the last comes from the right runtime after the session has moved on to BOLT.
  await postFrom("runtime-earlier");
  await agent().post({ event: "supervisor.event", payload: event });
  session.context = BOLT;
  await postFrom("runtime-acme");
  expect(broadcasts("agent:plugin-event")).toEqual([{ event, contextLifecycleGeneration: 1 }]);
});

test("everything else finds its receiver, though the hooks fail", async () => {
  const hosted = await hostAgent();
  const { agent, telemetry, reporter, broadcasts, log } = hosted;
  // The message carries a query that must not reach the log, which the last check looks for.
  hosted.onRawAgentMessage.mockRejectedValue(new Error("https://example.com/?code=secret"));
  // This hook runs after the context has opened, so its failure can't take the readiness back.
  hosted.onContextReady.mockRejectedValue(new Error("journal"));
  await agent().start();
  const sync = { type: "skill.sync.started", operationId: "sync", timestamp: TIMESTAMP };
  await agent().post({ event: "supervisor.event", payload: sync });
  await agent().post({ type: "telemetry:track", event_name: "skill_used", properties: { count: 1 } });
  await agent().announce("context.runtime.cleanup_failed", { ...stillOnAcme, error: LOAD_ERROR });

  expect(story(hosted)).toEqual(["1 acme"]);
  expect(broadcasts("agent:skill-sync")).toEqual([sync]);
  expect(telemetry.track.mock.calls).toEqual([["agent", { event_name: "skill_used", properties: { count: 1 } }]]);
  expect(reporter.reports).toMatchObject([
    { code: "CONTEXT_RUNTIME_CLEANUP_FAILED", occurrenceId: "operation", context: { sourceCompanyId: "acme" } },
  ]);
  expect(log.lines.flatMap(({ details }) => details.map(String)).join()).not.toContain("secret");
});
