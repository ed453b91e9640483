/*
 * Drives a whole test session through sign-in and company-switch links and checks what each may
 * change. Signed out, a link needs either a dialog answer or an opened sign-in page; signed in,
 * another account's link stays a pending question until the page answers it. The tests push URLs
 * through `openLink`, answer over the IPC channels, then compare the context in force, what the
 * page heard and which calls reached the services. Dialog answers, clock moves and faults are set
 * up before the step they are meant to affect.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test, vi } from "vitest";
import { mainLogPath } from "../../telemetry/log/logFile.ts";
import { AGENT_FAILED, ANN, ANN_AT_BETA, startTestSession, type TestSession, WANG } from "../session.fixture.ts";

/**
 * Indexes into the dialog's buttons, in the order `confirmSignInLink` lists them.
 */
const [CANCEL, SIGN_IN] = [0, 1];

const linkOf = ({ services }: TestSession, account: string, more = "") => services.signIn({ account }).link + more;
const boxesShown = async ({ shell }: TestSession) =>
  (await shell.test.recorded()).filter(({ kind }) => kind === "dialog");
const openSignInPage = ({ ask }: TestSession) =>
  ask("auth:open-login-browser", { attemptId: "1", url: "https://console.example/auth/login" });

/**
 * Reads the request ID at the moment of answering, so the answer fits whichever question is
 * pending then. A stale answer has to be sent by hand with another ID.
 */
function decide({ ask, auth }: TestSession, decision: "confirm" | "cancel") {
  const requestId = auth.links.getPendingDeepLinkRequest()?.requestId;
  return ask("auth:resolvePendingDeepLinkRequest", { requestId, decision });
}

describe("while signed out", () => {
  test("a sign-in link that nobody here asked for needs the user's word", async () => {
    const session = await startTestSession({ signedIn: false });
    await session.shell.test.answer("message", CANCEL);
    await session.openLink(linkOf(session, "a2"));
    // A declined link is dropped before its session ID is exchanged, so the identity service sees
    // no call and the page hears of no activation.
    expect([session.services.calls({ service: "identity" }), session.heard("auth:login-activating")]).toEqual([[], []]);

    await session.shell.test.answer("message", SIGN_IN);
    // `workspaceId` names the company here just as `companyId` does in the tests below; both lead
    // to c2.
    await session.openLink(linkOf(session, "a1", "&workspaceId=c2"));
    await session.expectEverybodyOn(ANN_AT_BETA);
  });

  test("opening the sign-in page lets links in, failed ones too, until somebody is signed in", async () => {
    const session = await startTestSession({ signedIn: false });
    await openSignInPage(session);
    await session.openLink("korvane://auth/callback?sessionId=used");
    expect(session.heard("auth:login-failed")).toEqual([{ reason: "authentication-failed" }]);

    // The links are queued: a1 signs in first, then a2 finds a1 signed in and becomes a question
    // instead of replacing the account.
    await Promise.all([session.openLink(linkOf(session, "a1")), session.openLink(linkOf(session, "a2"))]);
    await session.expectEverybodyOn(ANN);
    expect(session.auth.links.getPendingDeepLinkRequest()).toMatchObject({ targetAccountId: "a2" });
    expect(await boxesShown(session)).toEqual([]);

    // The sign-in used up the expectation set by opening the page, so after a logout an unasked
    // link raises the dialog again.
    await session.coordinator.logout();
    await session.shell.test.answer("message", CANCEL);
    await session.openLink(linkOf(session, "a2"));
    expect(await boxesShown(session)).toHaveLength(1);
  });
});

describe("while signed in", () => {
  // The two cases take different paths. Without `accountId` the session is exchanged at once to
  // learn whose it is, and is kept prepared; with it, the exchange waits for the confirmation. The
  // clock is moved two hours only in the first case, because an unexchanged link is already too
  // old after ten minutes.
  test.each(["", "&accountId=a2"])("another account's link (%j) waits for the page, in a refresh too", async (more) => {
    const session = await startTestSession();
    // Holds the refresh open while the link arrives, so the status is "refreshing" and must still
    // count as signed in. The `finally` lets the answer go even if the link fails, or the refresh
    // would never settle.
    const answer = session.holdNextAnswer();
    const refreshing = session.coordinator.ensureFreshSession({ forceRefresh: true });
    await session.openLink(linkOf(session, "a2", more)).finally(answer);
    await refreshing;
    expect(session.heard("auth:pending-deep-link-request")).toMatchObject([
      { kind: "confirm-account-switch", currentAccountId: "a1", targetAccountId: "a2" },
    ]);
    await session.expectEverybodyOn(ANN);

    // An answer with another ID must leave the pending question alone, so that the real
    // confirmation below still finds it.
    const stale = { requestId: "older", decision: "confirm" };
    expect(await session.ask("auth:resolvePendingDeepLinkRequest", stale)).toEqual({ status: "stale" });
    // The user takes longer than an access token lives, but not than a login session.
    if (!more) session.services.setClock({ advanceMs: 7_200_000 });
    expect(await decide(session, "confirm")).toEqual({ status: "completed" });
    await session.expectEverybodyOn(WANG);
    await session.auth.refreshTelemetryIdentity();
    expect(session.auth.getTelemetryIdentity()).toMatchObject({ displayName: "王波" });
  });

  test("a session that was exchanged but is not used is logged out again", async () => {
    const session = await startTestSession();
    // Three ways to drop a prepared session, in this order: a3's link replaces a2's question, the
    // cancel drops a3, and a1's session turns out to belong to the account already signed in.
    await session.openLink(linkOf(session, "a2"));
    await session.openLink(linkOf(session, "a3"));
    await decide(session, "cancel");
    await session.openLink(linkOf(session, "a1", "&companyId=c2"));
    expect(session.services.calls({ path: "*/logout" }).map(({ account }) => account)).toEqual(["a2", "a3", "a1"]);
    await session.expectEverybodyOn(ANN_AT_BETA);
  });

  test.each<[string, string, (session: TestSession) => unknown]>([
    ["is suspended", "c3", () => {}],
    ["can't be asked about", "c2", ({ services }) => services.addFault({ path: "*/me", status: 503 })],
    [
      "has disabled the member",
      "c2",
      ({ services }) => services.addFault({ path: "*/me", raw: '{"member":{"status":"disabled"}}' }),
    ],
  ])("a link to a company that %s changes nothing", async (_, companyId, sabotage) => {
    const session = await startTestSession();
    sabotage(session);
    // The link names the current account, so no session is exchanged and the company check is the
    // first thing that can fail. It must fail before the switch starts, which the untouched
    // browser runtimes show.
    await session.openLink(`korvane://workspace/switch?sessionId=s&accountId=a1&companyId=${companyId}`);
    expect(session.heard("auth:login-failed")).toHaveLength(1);
    expect(session.browserMode.closeAllBrowserRuntimes).not.toHaveBeenCalled();
    await session.expectEverybodyOn(ANN);
  });

  test("a company with running work is left only by force, after the page has confirmed", async () => {
    const session = await startTestSession();
    const running = { runningSessionCount: 2, runningInstallJobCount: 0 };
    const contexts = { currentContext: ANN, targetContext: ANN_AT_BETA };
    const question = { status: "confirmation_required", operationId: "op", ...contexts, ...running };
    // Only the first switch is answered with a question; the forced one after the confirmation
    // gets the usual answer.
    session.agent.switchContext.mockResolvedValueOnce(question);
    await session.openLink("korvane://workspace/switch?sessionId=s&accountId=a1&companyId=c2&source=web");
    expect(await session.ask("auth:getPendingDeepLinkRequest")).toMatchObject({ ...running, source: "web" });
    await session.expectEverybodyOn(ANN);

    await decide(session, "confirm");
    expect(session.agent.switchContext).toHaveBeenLastCalledWith(expect.objectContaining({ force: true }));
    await session.expectEverybodyOn(ANN_AT_BETA);
  });

  // The last column says whether the question is still pending after the failure. Only a failed
  // draft save comes before the account change has started, so only that one can be answered
  // again.
  test.each<[string, (session: TestSession) => unknown, boolean]>([
    ["the drafts can't be saved", ({ saveDrafts }) => saveDrafts.mockRejectedValueOnce(new Error("full")), true],
    ["the agent can't unload", ({ agent }) => agent.unloadContext.mockResolvedValueOnce(AGENT_FAILED), false],
    ["the link has expired", ({ services }) => services.setClock({ advanceMs: 600_000 }), false],
    ["a backup is under way", ({ writeGate }) => writeGate.enter(), false],
  ])("the account stays when %s", async (_, sabotage, asksAgain) => {
    const session = await startTestSession();
    // Naming the account delays the exchange until the confirmation, which is what lets the link
    // expire in between.
    await session.openLink(linkOf(session, "a2", "&accountId=a2"));
    await sabotage(session);
    await expect(decide(session, "confirm")).rejects.toThrow();
    await session.expectEverybodyOn(ANN);
    expect(session.auth.links.getPendingDeepLinkRequest() !== null).toBe(asksAgain);
  });
});

test("other links go to the page once it has loaded, a link without a session is reported, and no query is logged", async () => {
  const session = await startTestSession();
  // `%20` decodes to a blank session ID, so the link counts as invalid and is reported. "hush"
  // marks the parts of each URL that must not turn up in the log.
  await session.openLink("korvane://auth/callback?sessionId=%20&hush=1");
  expect(await session.reports()).toMatchObject([{ level: "warning", tags: { stage: "callback_validation" } }]);
  await session.openLink("korvane://auth/callback?sessionId=hush");

  // The page claims to be loading just once, so the link is held back until the reload below
  // finishes.
  vi.spyOn(session.window, "isLoadingMainFrame").mockReturnValueOnce(true);
  await session.openLink("korvane://inbox?hush=1");
  expect(session.heard("deep-link")).toEqual([]);
  await session.shell.test.page().reload();
  await expect.poll(() => session.heard("deep-link")).toEqual(["korvane://inbox?hush=1"]);
  expect(readFileSync(mainLogPath(session.paths.userDataDir), "utf8")).not.toMatch(/hush|eyJhbGci|rt-1-/);
});
