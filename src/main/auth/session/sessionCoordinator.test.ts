/*
 * Drives a whole test session (coordinator, agent, browsers, stores, identity services) through
 * sign-ins, switches, refreshes, logouts and restarts. Most cases follow one pattern: start a
 * session, make one step fail or hold it back, run a change, then let `expectEverybodyOn` check
 * where all sides ended up. Faults set with a `Once` mock hit a single call, so a rollback or
 * second try that calls the same function meets normal behaviour again. Held answers and deferred
 * promises fix the order in which overlapping operations finish.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { AgentSilentError } from "#shared/agent/agentErrors.ts";
import { openMainDatabase } from "../../storage/mainDatabase.ts";
import {
  AGENT_ERROR,
  AGENT_FAILED,
  ANN,
  ANN_AT_BETA,
  deferred,
  startTestSession,
  type TestSession,
  WANG,
} from "../session.fixture.ts";
import { startSession } from "../startSession.ts";

/**
 * Asks for a refresh even while the access token still has time left, so most tests needn't move
 * the clock.
 */
const FORCED = { forceRefresh: true };
const refreshCalls = ({ services }: TestSession) => services.calls({ path: "*/auth/refresh" });

test("signing in, switching, signing in as somebody else and signing out keep everybody together", async () => {
  const session = await startTestSession();
  const { coordinator, services, browserMode } = session;
  await session.expectEverybodyOn(ANN);
  // ANN is already at c1, so the answer comes back before any transition starts and no browser is
  // closed.
  expect(await coordinator.switchCompany("c1")).toEqual({ status: "noop", operationId: "main-noop", context: ANN });
  expect(browserMode.closeAllBrowserRuntimes).not.toHaveBeenCalled();

  expect(await coordinator.switchCompany("c2")).toMatchObject({ status: "switched" });
  await session.expectEverybodyOn(ANN_AT_BETA);
  // A switch sends the pages `appContext:switch` but not `auth:changed`, so the count is still the
  // one from the session's start.
  expect(session.heard("auth:changed")).toHaveLength(1);

  await session.signIn("a2");
  await session.expectEverybodyOn(WANG);

  await coordinator.logout();
  await session.expectEverybodyOn(null);
  expect(services.calls({ path: "*/logout" })).toMatchObject([{ account: "a2", status: 204 }]);
  // One close each for the switch to c2, the sign-in as a2 and the logout. The noop for c1 added
  // none.
  expect(browserMode.closeAllBrowserRuntimes).toHaveBeenCalledTimes(3);
  expect(await session.reports()).toEqual([]);
  // With nobody signed in, a switch resolves with a failed result instead of rejecting.
  expect(await coordinator.switchCompany("c2")).toMatchObject({ error: { code: "NO_ACTIVE_CONTEXT" } });
});

describe("a failure on the way", () => {
  // Both lead from ANN to ANN_AT_BETA, so one table of failures fits either.
  const changes = {
    "a switch": (session: TestSession) => session.coordinator.switchCompany("c2"),
    "a sign-in": ({ coordinator, services }: TestSession) =>
      coordinator.acceptDesktopSession(services.signIn({ company: "c2" }).sessionId),
  };
  /** The agent is where `context` says, without a token, when it gives the answer. */
  const agentEndsAt = (context: typeof ANN | null, answer: () => unknown) => (session: TestSession) =>
    session.agent.switchContext.mockImplementationOnce(async () => {
      // The agent's real position is set apart from its answer, so the two can disagree: with a
      // lost answer it is already at ANN_AT_BETA, while the caller sees only a timeout.
      Object.assign(session.agent.held, { context, accessToken: null });
      return answer();
    });
  // Each entry breaks one step, from closing browsers to binding the token. A status of "switched"
  // alone proves nothing: an agent that names WANG when ANN_AT_BETA was asked for counts as a
  // failure too.
  const failures: Record<string, (session: TestSession) => unknown> = {
    "a browser stays open": ({ browserMode }) =>
      browserMode.closeAllBrowserRuntimes.mockRejectedValueOnce(new Error("busy")),
    "the agent fails": agentEndsAt(null, () => AGENT_FAILED),
    "the agent switches, but its answer is lost": agentEndsAt(ANN_AT_BETA, () => Promise.reject(new Error("timeout"))),
    "the agent answers nonsense": agentEndsAt(ANN_AT_BETA, () => ({ status: "fine" })),
    "the agent goes elsewhere": agentEndsAt(WANG, () => ({ status: "switched", operationId: "op", context: WANG })),
    "the agent rolls back": agentEndsAt(ANN, () => ({
      status: "rolled_back",
      operationId: "op",
      error: AGENT_ERROR,
      attemptedContext: ANN_AT_BETA,
      restoredContext: ANN,
    })),
    "the context can't be stored": (session) => session.breakContextStore("c2"),
    "the agent refuses the token": ({ agent }) => agent.updateToken.mockResolvedValueOnce(AGENT_FAILED),
  };

  // Two changes times eight failures make sixteen cases, and each change also goes through the two
  // failing rollbacks below.
  describe.each(Object.entries(changes))("of %s", (_, change) => {
    test.each(Object.entries(failures))("leaves everybody as they were when %s", async (_, sabotage) => {
      const session = await startTestSession();
      // Matters most for the sign-in, which brings tokens of its own: the way back has to restore
      // the old ones along with the context.
      const before = session.coordinator.getRefreshToken();
      sabotage(session);
      // A switch reports browser and agent failures in its result but throws when the commit
      // fails, and a sign-in throws. The catch brings both forms down to one status.
      const { status } = await change(session).catch(() => ({ status: "failed" }));
      expect(status).toMatch(/failed|rolled_back/);
      await session.expectEverybodyOn(ANN);
      expect(session.coordinator.getRefreshToken()).toBe(before);
      expect(await session.reports()).toHaveLength(1);
    });

    // These break the way back, not the change: the agent won't unload, or c1, the company to
    // return to, can't be written.
    test.each<[string, (session: TestSession) => unknown]>([
      ["the agent", ({ agent }) => agent.unloadContext.mockResolvedValueOnce(AGENT_FAILED)],
      ["the store", (session) => session.breakContextStore("c1")],
    ])("signs everybody out when %s can't be put back", async (_, sabotage) => {
      const session = await startTestSession();
      // Refusing the token lets the change get past the agent switch and the store, so that there
      // is something to roll back.
      session.agent.updateToken.mockResolvedValueOnce(AGENT_FAILED);
      sabotage(session);
      // The caller gets the error that stopped the change, since the commit rethrows it once the
      // rollback is over.
      await expect(change(session)).rejects.toThrow(AGENT_ERROR.message);
      await session.expectEverybodyOn(null);
      expect(session.heard("auth:expired")).toEqual([{ reason: "revoked" }]);
      expect(session.coordinator.getSnapshot().status).toBe("expired");
    });
  });

  test("of the first sign-in leaves nothing behind and tells of no expiry", async () => {
    const session = await startTestSession({ signedIn: false });
    // No `Once` here: the agent goes on refusing tokens during the rollback as well.
    session.agent.updateToken.mockResolvedValue(AGENT_FAILED);
    await expect(session.signIn()).rejects.toThrow();
    await session.expectEverybodyOn(null);
    // Going back to nobody is no expiry. The pages would otherwise hear that a session ended which
    // they never saw begin.
    expect([session.coordinator.getSnapshot().status, session.heard("auth:expired")]).toEqual(["anonymous", []]);
  });

  test("of a logout, in network and store, still tells agent and pages, and then fails", async () => {
    const session = await startTestSession();
    // Dropped before it arrives, so the identity service never ends the session; the logout has to
    // go on without it.
    session.services.addFault({ path: "*/logout", drop: "before" });
    rmSync(session.paths.authSessionPath);
    // A directory in place of the session file makes clearing the store fail, and gives the error
    // that the next expectation matches.
    mkdirSync(session.paths.authSessionPath);
    await expect(session.coordinator.logout()).rejects.toThrow(/directory/);
    await session.expectEverybodyOn(null);
    expect(session.agent.held.context).toBeNull();
  });
});

test("during a switch no browser starts and there is no context to act on", async () => {
  const session = await startTestSession();
  const allow = vi.fn();
  // The returned function lifts the block again, so the moment of its call shows when launches are
  // allowed.
  vi.spyOn(session.browserMode, "blockLaunches").mockReturnValue(allow);
  const routed = vi.spyOn(session.browserMode.trafficRoutingService, "setContext");
  // Should this expectation fail, the close rejects and the switch ends as a failed result. The
  // routing check below then catches it, because ANN_AT_BETA is never routed.
  session.browserMode.closeAllBrowserRuntimes.mockImplementationOnce(async () => expect(allow).not.toHaveBeenCalled());
  await session.coordinator.switchCompany("c2");
  // Routing first loses its context and then gets the new one, so nothing is routed for ANN while
  // the change is under way.
  expect(routed.mock.calls).toEqual([[null], [{ ...ANN_AT_BETA, revision: 2 }]]);
  expect(allow).toHaveBeenCalledOnce();
});

test.each(["switchContext", "updateToken"] as const)(
  "an agent that dies in a switch's %s signs nobody out",
  async (step) => {
    const session = await startTestSession();
    const { coordinator, agent } = session;
    // The supervisor goes on saying "stopped" until the test changes it, so the rollback also
    // meets a dead agent and not just one failed call.
    agent[step].mockImplementationOnce(async () => {
      agent.supervisor.getState.mockReturnValue("stopped");
      agent.held.context = null;
      throw new Error("agent stopped");
    });
    // Dying in `switchContext` gives a failed result and dying in `updateToken` a rejection;
    // either will do here.
    await Promise.allSettled([coordinator.switchCompany("c2")]);
    expect(coordinator.getNotificationContext()).toBeNull();

    agent.supervisor.getState.mockReturnValue("running");
    // The restarted agent holds no context, so this event has to lead it back to ANN.
    await coordinator.agentContext.onAgentStarted();
    await session.expectEverybodyOn(ANN);
  },
);

test("an agent that freezes over a switch's token signs nobody out either", async () => {
  const session = await startTestSession();
  const { agent } = session;
  // The token and the rollback's unload both meet silence. An unload that is answered with a
  // failure signs everybody out, as tested above; silence must not.
  for (const request of [agent.updateToken, agent.unloadContext]) request.mockRejectedValueOnce(new AgentSilentError());
  await expect(session.coordinator.switchCompany("c2")).rejects.toThrow();
  await session.expectEverybodyOn(ANN);
});

test("a switch to where the agent already is gets committed all the same", async () => {
  const session = await startTestSession();
  // Only the agent is ahead; store, pages and coordinator are still on ANN and have to follow, so
  // the result is "switched" and not "noop".
  session.agent.held.context = ANN_AT_BETA;
  expect(await session.coordinator.switchCompany("c2")).toMatchObject({ status: "switched" });
  await session.expectEverybodyOn(ANN_AT_BETA);
});

describe("refreshing", () => {
  test("begins a minute before the end, once for all who ask", async () => {
    const session = await startTestSession();
    const { coordinator, services } = session;
    const before = coordinator.getSnapshot();
    // After 3,500,000 ms the refresh isn't due yet, and the snapshot stays as it was.
    services.setClock({ advanceMs: 3_500_000 });
    expect(await coordinator.ensureFreshSession()).toEqual(before);

    // Together 3,541,000 ms, just past the 3,540,000 that lie a minute short of an hour.
    services.setClock({ advanceMs: 41_000 });
    // All three ask before any answer can arrive, the forced one in the middle, and must share a
    // single request.
    const asked = [undefined, FORCED, undefined].map((input) => coordinator.ensureFreshSession(input));
    expect(coordinator.getSnapshot().status).toBe("refreshing");
    const answers = await Promise.all(asked);
    expect(answers).toEqual(Array(3).fill({ status: "authenticated", accessToken: coordinator.getAccessToken() }));
    expect(answers[0]).not.toEqual(before);
    expect(refreshCalls(session)).toHaveLength(1);
    await session.expectEverybodyOn(ANN);
  });

  test("comes once the clock has been put back, since nobody knows when the token ends", async () => {
    const session = await startTestSession();
    session.services.setClock({ advanceMs: -7_200_000 });
    // The first call refreshes because the clock now reads two hours earlier. The second finds a
    // token that was dated by the changed clock and sends nothing.
    for (const _ of ["stale", "fresh"]) await session.coordinator.ensureFreshSession();
    expect(refreshCalls(session)).toHaveLength(1);
  });

  test.each([{ status: 500 }, { drop: "before" as const }])(
    "that meets %j fails and changes nothing",
    async (fault) => {
      const session = await startTestSession();
      session.services.addFault({ path: "*/refresh", times: 1, ...fault });
      await expect(session.coordinator.ensureFreshSession(FORCED)).rejects.toThrow();
      await session.expectEverybodyOn(ANN);
      // The second try succeeds only because the failed one left the refresh token unspent and
      // still in place.
      expect(await session.coordinator.ensureFreshSession(FORCED)).toMatchObject({ status: "authenticated" });
    },
  );

  test("whose answer is lost spends the token, so that the next one signs everybody out", async () => {
    const session = await startTestSession();
    // Dropped after it was handled: the service has already exchanged the refresh token, and the
    // session still holds the spent one.
    session.services.addFault({ path: "*/refresh", times: 1, drop: "after" });
    await expect(session.coordinator.ensureFreshSession(FORCED)).rejects.toThrow();
    expect(await session.coordinator.ensureFreshSession(FORCED)).toEqual({ status: "expired", accessToken: null });
    expect(session.heard("auth:expired")).toEqual([{ reason: "revoked" }]);
    await session.expectEverybodyOn(null);
  });

  test("keeps the new token when it can't be stored", async () => {
    const session = await startTestSession();
    vi.spyOn(session.shell.secureStorage, "encrypt").mockRejectedValueOnce(new Error("keyring locked"));
    await expect(session.coordinator.ensureFreshSession(FORCED)).rejects.toThrow("keyring locked");
    // The first refresh spent the old token, so this one can succeed only with the new token, kept
    // in memory although storing it failed.
    await session.coordinator.ensureFreshSession(FORCED);
    await session.expectEverybodyOn(ANN);
  });

  describe.each([
    ["a switch", (session: TestSession) => session.coordinator.switchCompany("c2"), ANN_AT_BETA],
    ["a sign-in", (session: TestSession) => session.signIn("a2"), WANG],
  ])("overlapped by %s", (_, change, target) => {
    // With two changes this makes twelve cases: the refresh lands before the commit, after it or
    // once the change is over, and the change holds or is rolled back.
    test.each([
      ["after it", false],
      ["after it", true],
      ["before the commit", false],
      ["before the commit", true],
      ["after the commit", false],
      ["after the commit", true],
    ])("loses no token when answered %s (rolled back: %s)", async (moment, rolledBack) => {
      const session = await startTestSession();
      const answer = session.holdNextAnswer();
      const refreshing = session.coordinator.ensureFreshSession(FORCED);
      // Releases the answer and waits until the refresh has dealt with it, so that it lands
      // exactly at the chosen moment. The call after the change matters only for "after it";
      // otherwise the refresh is already done.
      const finishRefresh = async () => {
        answer();
        await refreshing;
      };
      // Closing browsers comes before the commit in both changes, since both leave ANN's context.
      if (moment === "before the commit")
        session.browserMode.closeAllBrowserRuntimes.mockImplementationOnce(finishRefresh);
      // The token is bound only after the new context has been stored and set, so this runs after
      // the commit but while it can still be rolled back.
      session.agent.updateToken.mockImplementationOnce(async ({ accessToken }) => {
        if (moment === "after the commit") await finishRefresh();
        if (rolledBack) return AGENT_FAILED;
        session.agent.held.accessToken = accessToken;
        return { status: "updated", operationId: "op" };
      });

      await Promise.allSettled([change(session)]);
      await finishRefresh();
      await session.expectEverybodyOn(rolledBack ? ANN : target);
      // Proves that the latest refresh token was kept. A lost one would leave a spent token
      // behind, and the answer would be "expired".
      expect(await session.coordinator.ensureFreshSession(FORCED)).toMatchObject({ status: "authenticated" });
    });
  });

  test("that a switch overtakes while the agent is being told doesn't lead the agent back", async () => {
    const session = await startTestSession();
    // Two gates: `asked` opens when the refresh has reached the agent, `switched` when the switch
    // is over.
    const [asked, switched] = [deferred(), deferred()];
    // Catches the refresh's own call. The switch's later call gets the normal agent, and the
    // refresh then receives a stale "noop" for ANN.
    session.agent.switchContext.mockImplementationOnce(async () => {
      asked.resolve();
      await switched.promise;
      return { status: "noop", operationId: "op", context: ANN };
    });
    const refreshing = session.coordinator.ensureFreshSession(FORCED);
    await asked.promise;
    // `finally` opens the gate even if the switch fails; otherwise the refresh would wait forever.
    await session.coordinator.switchCompany("c2").finally(switched.resolve);
    await refreshing;
    await session.expectEverybodyOn(ANN_AT_BETA);
  });

  test("that is answered after a logout signs nobody in again", async () => {
    const session = await startTestSession();
    const answer = session.holdNextAnswer();
    const refreshing = session.coordinator.ensureFreshSession(FORCED);
    // Makes sure that the request is really on its way before the logout starts.
    await session.services.wait({ path: "*/refresh" });
    await session.coordinator.logout().finally(answer);
    // "anonymous" and not "expired": the person left, and the late answer changes nothing about
    // that.
    expect(await refreshing).toEqual({ status: "anonymous", accessToken: null });
    await session.expectEverybodyOn(null);
  });

  test("is finished at a quit, and none begins after it", async () => {
    const session = await startTestSession();
    const answer = session.holdNextAnswer();
    const refreshing = session.coordinator.ensureFreshSession(FORCED);
    // Not awaited yet, because disposing waits for the refresh, whose answer is still held.
    const disposing = session.auth.dispose();
    answer();
    await disposing.then(() => session.coordinator.ensureFreshSession(FORCED));
    await refreshing;
    // The forced call after disposing sent no request, so the count stays at one.
    expect(refreshCalls(session)).toHaveLength(1);
    await session.expectEverybodyOn(ANN);
  });

  test("that is refused for the company that has been left ends nothing", async () => {
    const session = await startTestSession();
    // The service now refuses a refresh for c1. The refusal arrives when the session is already at
    // c2, so it must not sign anybody out.
    session.services.patchState({ companies: { c1: { status: "suspended" } } });
    const answer = session.holdNextAnswer();
    const refreshing = session.coordinator.ensureFreshSession(FORCED);
    await session.coordinator.switchCompany("c2").finally(answer);
    await refreshing;
    await session.expectEverybodyOn(ANN_AT_BETA);
  });
});

describe("the next run", () => {
  test("finds the session without the network, in a file that only its owner reads and that shows no token", async () => {
    const session = await startTestSession();
    const { authSessionPath } = session.paths;
    // The mask drops the file type bits from the mode and leaves the permissions: read and write
    // for the owner, nothing for others.
    expect(statSync(authSessionPath).mode & 0o777).toBe(0o600);
    expect(readFileSync(authSessionPath, "utf8")).not.toMatch(/eyJhbGci|rt-1-/);
    // Each identity request would fail from here on, so the restart has only the stores to go by.
    session.services.addFault({ path: "/identity/*", drop: "before" });
    const { coordinator } = await session.restart();
    expect([coordinator.getSnapshot(), coordinator.getAppContext()]).toEqual([session.coordinator.getSnapshot(), ANN]);
  });

  test("takes over the context file of an older version", async () => {
    const session = await startTestSession();
    // With the row empty, the older file is the only place from which the context can come. It
    // must end up in the row, and the file must be gone.
    session.contextRow.clear();
    session.writeLegacyContext(ANN_AT_BETA);
    expect((await session.restart()).getReadyContext()).toEqual(ANN_AT_BETA);
    expect([session.contextRow.read(), existsSync(session.paths.appContextPath)]).toEqual([ANN_AT_BETA, false]);
  });

  test("never finds the tokens from before a sign-in that a locked keyring couldn't store", async () => {
    const session = await startTestSession();
    await session.shell.test.set({ secureStorage: false });
    const { coordinator } = await session.restart();
    await coordinator.acceptDesktopSession(session.services.signIn({ account: "a2" }).sessionId);
    // With the keyring open again, a leftover file would decrypt and bring back ANN's tokens
    // although a2 has signed in since.
    await session.shell.test.set({ secureStorage: true });
    expect((await session.restart()).getAccessToken()).toBeNull();
  });

  // A context without tokens is worth as little as tokens without a context, so losing either half
  // clears the other.
  test.each<[string, (session: TestSession) => unknown]>([
    ["the context", ({ contextRow }) => contextRow.clear()],
    ["the key", ({ shell }) => vi.spyOn(shell.secureStorage, "decrypt").mockRejectedValue(new Error("another key"))],
  ])("starts signed out, with both stores empty, when %s is gone", async (_, lose) => {
    const session = await startTestSession();
    await lose(session);
    expect((await session.restart()).coordinator.getSnapshot().status).toBe("anonymous");
    expect([session.contextRow.read(), existsSync(session.paths.authSessionPath)]).toEqual([null, false]);
  });

  test("doesn't begin on a damaged database, in which nobody could be signed in", async () => {
    const session = await startTestSession();
    const path = join(session.paths.userDataDir, "damaged.db");
    const sound = openMainDatabase(path);
    // SQLite counts pages from 1, so page 5 would cover bytes 16,384 up to 20,480. Only this
    // table's root page is overwritten; the schema stays readable, so opening the file still works
    // and the start itself has to reject.
    const page = Number(
      sound.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'app_context_state'").pluck().get(),
    );
    sound.close();
    writeFileSync(path, readFileSync(path).fill(0xab, (page - 1) * 4096, page * 4096));
    session.ipcRegistry.dispose();
    await expect(startSession({ ...session, database: openMainDatabase(path) })).rejects.toThrow("malformed");
  });
});
