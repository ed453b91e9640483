/*
 * Checks what is reported when a sign-in goes wrong. Each test starts its own session, breaks the
 * identity service with a fault or the agent or windows with a mock, signs in, and then reads the
 * reports. Between them they cover failures reported at the step where they began, a refusal that
 * yields no report, a failure that was got over, and attempts that run side by side.
 */
import type { Fault } from "@korvane/local-services";
import { expect, test, vi } from "vitest";
import { AGENT_FAILED, ANN, startTestSession, type TestSession, WANG } from "../session.fixture.ts";

/**
 * Returns a function of the session, because the table below is built before any session exists.
 */
const fault = (path: string, effect: Omit<Fault, "path">) => (session: TestSession) =>
  session.services.addFault({ path: `*/auth/${path}`, ...effect });
/**
 * Only the next activation gets this answer; a later one falls back to the mock's usual behaviour.
 */
const agentAnswers = (answer: unknown) => (session: TestSession) =>
  session.agent.switchContext.mockResolvedValueOnce(answer);

// The evidence shows how far a request got. A body cut short comes after a good status, so the
// phase is already "json", but the error is no SyntaxError and the row expects a network failure.
// "<html>" arrives whole and fails to parse, which makes it a contract failure.
test.each<[stage: string, code: string, kind: string, evidence: object, (session: TestSession) => unknown]>([
  [
    "exchange",
    "HTTP_500",
    "http_failure",
    { requestPath: "/identity/v1/auth/exchange", httpStatus: 500 },
    fault("exchange", { status: 500 }),
  ],
  [
    "exchange",
    "AUTH_LOGIN_FAILED",
    "network_failure",
    { responsePhase: "request" },
    fault("exchange", { drop: "before" }),
  ],
  [
    "exchange",
    "AUTH_RESPONSE_JSON_INVALID",
    "contract_failure",
    { httpStatus: 200 },
    fault("exchange", { raw: "<html>" }),
  ],
  ["fetch_me", "AUTH_LOGIN_FAILED", "network_failure", { responsePhase: "json" }, fault("me", { cut: true })],
  ["fetch_me", "SCHEMA_PARSE_FAILED", "contract_failure", { issueCount: 1 }, fault("me", { raw: "{}" })],
  ["agent_activation", "CONTEXT_LOAD_FAILED", "state_failure", { agentStage: "load" }, agentAnswers(AGENT_FAILED)],
  ["agent_activation", "SCHEMA_PARSE_FAILED", "contract_failure", { targetContext: WANG }, agentAnswers({})],
  [
    "agent_activation",
    "AUTH_AGENT_CONTEXT_MISMATCH",
    "state_failure",
    {},
    agentAnswers({ status: "noop", operationId: "op", context: ANN }),
  ],
  [
    "token_sync",
    "AUTH_LOGIN_FAILED",
    "operation_failure",
    { sessionCommitted: true, rollback: { invalidated: false }, hadCommittedContext: true },
    ({ agent }) => agent.updateToken.mockResolvedValueOnce(AGENT_FAILED),
  ],
])("a sign-in that fails at %s with %s is reported once, as %s", async (stage, code, kind, evidence, sabotage) => {
  const session = await startTestSession();
  sabotage(session);
  await expect(session.signIn("a2")).rejects.toThrow();
  // Matching against an array also checks its length, so a second report for the same sign-in
  // would fail here.
  expect(await session.reports()).toMatchObject([
    {
      level: "error",
      tags: { stage, error_code: code, error_kind: kind },
      contexts: { failure: { ...evidence, sourceContext: ANN } },
    },
  ]);
});

test("an expired link is the service's answer, and leaves only a breadcrumb", async () => {
  const session = await startTestSession({ signedIn: false });
  const stages = vi.spyOn(session.diagnostics.reporter, "stage");
  await expect(session.coordinator.acceptDesktopSession("used")).rejects.toMatchObject({ code: "SESSION_EXPIRED" });
  // lastCall is the list of arguments, hence the array around the one report.
  expect(stages.mock.lastCall).toMatchObject([{ stage: "exchange", context: { outcome: "rejected" } }]);
  expect(await session.reports()).toEqual([]);
});

test("a sign-in succeeds though the pages could not be told, with a warning", async () => {
  const session = await startTestSession({ signedIn: false });
  // Only the first broadcast throws; the next one finds the windows again, so a single warning is
  // expected.
  vi.spyOn(session.shell.windows, "all").mockImplementationOnce(() => {
    throw new Error("no windows");
  });
  expect(await session.signIn()).toMatchObject({ status: "authenticated" });
  expect(await session.reports()).toMatchObject([{ level: "warning", tags: { stage: "broadcast_auth" } }]);
});

test("sign-ins that overlap each keep their own evidence", async () => {
  const session = await startTestSession();
  const { coordinator, services } = session;
  // The answer for a2 comes 50 ms late, so a3 can fail while a2 is still waiting. State shared
  // between the two would show up in the reports.
  services.addFault({ path: "*/me", account: "a2", status: 502, delayMs: 50 });
  services.addFault({ path: "*/me", account: "a3", status: 503 });
  await Promise.allSettled(
    ["a2", "a3"].map((account) => coordinator.prepareDesktopSession(services.signIn({ account }).sessionId)),
  );
  const stages = ["exchange", "prepare_session", "fetch_me"].map((stage) => ({ stage }));
  // Each timeline must have exactly these three stages; a shared one would hold the steps of both
  // sign-ins.
  expect(await session.reports()).toMatchObject(Array(2).fill({ contexts: { failure: { timeline: stages } } }));
});
