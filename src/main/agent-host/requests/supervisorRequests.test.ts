/*
 * Exercises the requests between host and agent in both directions, against a played agent whose
 * answers the tests choose. The first two tests cover what the host asks: pairing, refusals and
 * the ways a request can end without an answer. The table covers what the agent asks of the main
 * process.
 */
import { expect, test, vi } from "vitest";
import { ACME, hostAgent } from "../hostedAgent.fixture.ts";
import { LOAD_ERROR, settled } from "../playedAgent.fixture.ts";

/**
 * Turns either outcome into a string. The rejection is thus handled from the start and can be
 * compared later.
 */
const messageOf = (request: Promise<unknown>) => request.then(String, (error: Error) => error.message);

test("answers find their requests in any order, and a refusal rejects with its code", async () => {
  const { host, agent } = await hostAgent();
  const [switching, unloading] = [messageOf(host.switchContext(ACME)), host.unloadContext()];
  await settled();
  // Takes the older question, `switchContext`, off the list, so that the next `answer` goes to
  // `unloadContext`. The answers then arrive in the reverse order of the questions.
  const requestId = agent().unanswered.shift()?.requestId;
  expect(agent().unanswered).toStrictEqual([{ action: "unloadContext", requestId: expect.any(String) }]);
  await agent().answer({ status: "unloaded" });
  await agent().post({ event: "supervisor.result", payload: { requestId, ok: false, error: LOAD_ERROR } });

  expect(await unloading).toEqual({ operationId: "operation", status: "unloaded" });
  expect(await switching).toBe("supervisor.switchContext failed [CONTEXT_LOAD_FAILED]: The store is broken");
});

test("no request waits for ever", async () => {
  const { host, agent, exit, pass, reportedCodes } = await hostAgent({ signedIn: null });
  await agent().start();
  // A blank company id fails the check of the outgoing request, so the caller is rejected at once
  // and no time-out is involved.
  await expect(host.switchContext({ ...ACME, companyId: " " })).rejects.toMatchObject({ code: "SCHEMA_PARSE_FAILED" });

  const misanswered = messageOf(host.unloadContext());
  await agent().answer({ status: "perhaps" });
  // Exactly the client's time-out. The malformed answer didn't settle the request, so it is the
  // clock that ends it.
  await pass(30_000);
  expect(await misanswered).toBe("supervisor.unloadContext timed out after 30000ms");
  // The one report is for the malformed answer; the blank company id was only thrown back at its
  // caller.
  expect(reportedCodes()).toEqual(["SCHEMA_PARSE_FAILED"]);

  const crashedUnder = messageOf(host.unloadContext());
  // A crash rejects what is pending without disposing of the client, which is why another request
  // can be made below.
  await exit(137);
  expect(await crashedUnder).toBe("agent stopped");

  await pass(1000);
  const quitUnder = messageOf(host.unloadContext());
  await host.shutdown();
  // The first request was pending when the shutdown came, the second is made after it; both end
  // with the same message.
  expect([await quitUnder, await messageOf(host.unloadContext())]).toEqual(Array(2).fill("SupervisorClient disposed"));
});

const snapshot = { status: "authenticated", accessToken: "fresh-secret" };
const refusal = (message: string) => ({
  ok: false,
  error: { code: "UNSUPPORTED_OPERATION_IN_STATE", stage: "ipc", message },
});

test.each([
  { name: "a fresh session", outcome: () => snapshot, answer: { ok: true, result: snapshot } },
  { name: "a failed refresh", outcome: () => Promise.reject(new Error("offline")), answer: refusal("offline") },
  { name: "an error without message", outcome: () => Promise.reject(new TypeError()), answer: refusal("TypeError") },
  { name: "an error of its kind", outcome: () => Promise.reject(LOAD_ERROR), answer: { ok: false, error: LOAD_ERROR } },
  { name: "no session", answer: refusal("ensureFreshSession is unavailable in the main runtime") },
  { name: "any other action", action: "getState", answer: refusal("getState is unavailable from utility-to-main IPC") },
])("the agent's request is answered: $name", async ({ action = "ensureFreshSession", outcome, answer }) => {
  // Rows without an outcome leave the method undefined. For `getState` that makes no difference,
  // since the action is refused before the method is looked for.
  const ensureFreshSession = outcome && vi.fn().mockImplementation(outcome);
  const { agent, log } = await hostAgent({ mainSupervisorIpcSurface: { ensureFreshSession } });
  const params = outcome && { forceRefresh: true };
  await agent().post({ event: "supervisor.request", payload: { requestId: "r1", action, ...(params && { params }) } });

  expect(agent().received.at(-1)).toEqual({ event: "supervisor.result", payload: { requestId: "r1", ...answer } });
  if (ensureFreshSession) expect(ensureFreshSession).toHaveBeenCalledWith(params);
  // The token `fresh-secret` does travel in the answer, but must not turn up in any log line.
  expect(JSON.stringify(log.lines)).not.toContain("secret");
});
