/*
 * Runs the session from startSession in a test, over files in a temporary folder, an in-memory
 * database and local services, with a played agent that records what it holds. One set of parts
 * feeds both the first start and restart(), so stored data and the agent's state carry over
 * between runs. The window's sends are recorded from before the session starts, and replaying them
 * gives what a page would believe. expectEverybodyOn then holds memory, stores, agent and page
 * against one context and token, while other helpers delay an answer or make a store fail.
 */
import { writeFileSync } from "node:fs";
import { type AppContext, isSameContext, type SwitchContextResult } from "@korvane/protocol";
import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, vi } from "vitest";
import type { EventChannel } from "#shared/channels/channelContracts.ts";
import { createDraftSaveProtection } from "../app/lifecycle/draftSaveProtection.ts";
import { WriteGate } from "../app/lifecycle/WriteGate.ts";
import { createBroadcast } from "../app/pageEvents.ts";
import { createRegistryWithPage } from "../app/registryWithPage.fixture.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { createAppContextStateStore } from "../storage/appContextStateStore.ts";
import { openMainDatabase } from "../storage/mainDatabase.ts";
import { createDiagnostics } from "../telemetry/createDiagnostics.ts";
import { startServices } from "../telemetry/diagnostics.fixture.ts";
import { routeDeepLinkToAuth } from "./links/routeDeepLinkToAuth.ts";
import type { SessionAgent } from "./sessionAgent.ts";
import { startSession } from "./startSession.ts";
import { createSessionFileStore } from "./stores/sessionFileStore.ts";

/**
 * ANN and ANN_AT_BETA share account a1, ANN and WANG share company c1, so a comparison that looks
 * at only one of the two ids takes different contexts for the same.
 */
export const ANN = { accountId: "a1", companyId: "c1" };
export const ANN_AT_BETA = { accountId: "a1", companyId: "c2" };
export const WANG = { accountId: "a2", companyId: "c1" };

export const AGENT_ERROR = { code: "CONTEXT_LOAD_FAILED", stage: "load", message: "The store is locked" } as const;
export const AGENT_FAILED = { status: "failed", operationId: "op", error: AGENT_ERROR } as const;

export type TestSession = Awaited<ReturnType<typeof startTestSession>>;

/** The real session over real stores and the local services; only the agent is played. */
export async function startTestSession({ signedIn = true, isPackaged = false } = {}) {
  const paths = resolveUserDataPaths(temporaryFolder());
  const { services, settings } = await startServices();
  const { shell, registry, ask } = await createRegistryWithPage({ userData: paths.userDataDir, isPackaged });
  const [window] = shell.windows.all();
  if (!window) throw new Error("The test shell has no window");
  // Spied on before startSession, so that events sent during the start count too; the real send
  // still runs.
  const sent = vi.spyOn(window, "send");
  const database = openMainDatabase(":memory:");
  // Only a packaged build keeps its log off the console.
  const quietShell = createTestShell({ userData: paths.userDataDir, isPackaged: true });
  const diagnostics = createDiagnostics({ shell: quietShell, isQuitting: () => false });
  diagnostics.startReporting(settings.errorReportDsn);
  onTestFinished(async () => {
    diagnostics.companySwitchDiagnostics.dispose();
    await diagnostics.reporter.flush();
  });

  const agent = createPlayedAgent();
  const saveDrafts = vi.fn(async () => () => {});
  const parts = {
    shell,
    database,
    paths,
    diagnostics,
    ipcRegistry: registry,
    identityBaseUrl: settings.identity.url,
    devLoginSession: settings.devLoginSession,
    broadcast: createBroadcast(shell.windows, diagnostics.log),
    writeGate: new WriteGate(),
    withDraftSaveProtection: createDraftSaveProtection({ acquire: saveDrafts, choose: () => "cancel" }),
    browserMode: {
      trafficLog: { clear: () => {} },
      trafficRoutingService: { setContext: () => true, dispose: () => {} },
      blockLaunches: () => () => {},
      syncBrowserErrorReportIdentity: () => {},
      closeAllBrowserRuntimes: vi.fn(async () => {}),
    },
    getAgent: () => agent,
    getLanguage: () => "en" as const,
    fetch: vi.fn(fetch),
    // Asked anew at each call, so token expiry is judged by the clock of the services that sign
    // the user in.
    now: () => services.now(),
  };
  const auth = await startSession(parts);
  const { coordinator } = auth;
  // Separate readers over the same file path and database, so that assertions see what was stored
  // and not what the session remembers.
  const sessionFile = createSessionFileStore(paths.authSessionPath, shell.secureStorage, diagnostics.log);
  const contextRow = createAppContextStateStore(database);
  const heard = (channel: EventChannel) =>
    sent.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload);
  const signIn = (account = "a1") => coordinator.acceptDesktopSession(services.signIn({ account }).sessionId);
  if (signedIn) await signIn();

  /** What a page believes that has heard every event so far. */
  function pageView() {
    const view: { context: unknown; accessToken: unknown } = { context: null, accessToken: null };
    // Replayed in the order sent, so the last event wins: a token, then a context, then
    // "auth:expired" ends with both null.
    for (const [channel, payload] of sent.mock.calls) {
      // Object() turns a null payload into an empty object, so that reading the token can't throw.
      if (channel === "auth:changed") view.accessToken = Object(payload).accessToken;
      if (channel === "appContext:switch") view.context = payload;
      if (channel === "auth:expired" || channel === "auth:logout-complete") view.context = view.accessToken = null;
    }
    return view;
  }

  return {
    ...parts,
    services,
    auth,
    coordinator,
    agent,
    window,
    ask,
    heard,
    pageView,
    signIn,
    saveDrafts,
    sessionFile,
    contextRow,
    openLink: (url: string) => routeDeepLinkToAuth(url, auth.links, () => window, diagnostics.log),

    /** A next run of the application, on the same profile. */
    restart() {
      // The next run gets this same registry through parts, so it is disposed first. The new
      // session is only in the return value: coordinator, signIn and expectEverybodyOn stay with
      // the first run.
      registry.dispose();
      return startSession(parts);
    },

    async expectEverybodyOn(context: AppContext | null) {
      // With a context, the coordinator's token is the measure for the stores, the agent and the
      // page. With null, the expected token is null too, so nobody may hold one.
      const accessToken = context && coordinator.getAccessToken();
      const stored = await sessionFile.read();
      // One comparison of all four sides, so that a failure shows at once which of them disagree.
      // The agent's context counts only while it has a token.
      expect({
        memory: { context: coordinator.getAppContext(), accessToken: coordinator.getAccessToken() },
        stores: { context: contextRow.read(), accessToken: stored?.accessToken ?? null },
        agent: { context: agent.held.accessToken ? agent.held.context : null, accessToken: agent.held.accessToken },
        page: pageView(),
      }).toEqual(
        Object.fromEntries(["memory", "stores", "agent", "page"].map((side) => [side, { context, accessToken }])),
      );
      expect(stored?.refreshToken ?? null).toBe(coordinator.getRefreshToken());
      // The revision grows with each change of the session, so only its type is checked.
      expect(coordinator.getNotificationContext()).toEqual(context && { ...context, revision: expect.any(Number) });
    },

    /** The next request is carried out at once, but its answer arrives only when the returned function is called. */
    holdNextAnswer() {
      const { promise, resolve } = deferred();
      // Promise.all starts the request at once and [0] picks its response once both are done. A
      // request that fails rejects without waiting for the release. Later requests go straight
      // through again.
      parts.fetch.mockImplementationOnce(async (...request) => (await Promise.all([fetch(...request), promise]))[0]);
      return resolve;
    },

    /** Writing that company's id into the context store fails. */
    breakContextStore(companyId: string) {
      // ABORT undoes only the failing insert, so the row stored before survives. With "c2" broken,
      // a switch from c1 to c2 fails while c1 can still be written back by a rollback. The trigger
      // stays in the database, also across restart().
      database.exec(`CREATE TRIGGER broken_${companyId} BEFORE INSERT ON app_context_state
        WHEN NEW.company_id = '${companyId}' BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    },

    writeLegacyContext: (context: AppContext) => writeFileSync(paths.appContextPath, JSON.stringify(context)),

    async reports() {
      // Flushed first, so that reports still on their way are counted.
      await diagnostics.reporter.flush();
      return services.errorReports();
    },
  };
}

export function deferred() {
  let resolve = () => {};
  // The executor runs synchronously, so resolve is already the real one when it is returned below.
  const promise = new Promise<void>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}

/** Like the real one, it forgets the token with each context and takes one only for the context it is in. */
function createPlayedAgent() {
  // Changed in place and never replaced, so agent.held stays current for whoever has kept it.
  const held: { context: AppContext | null; accessToken: string | null } = { context: null, accessToken: null };
  const done = { operationId: "op" };
  return {
    held,
    supervisor: { getState: vi.fn(() => "running") },
    switchContext: vi.fn<SessionAgent["switchContext"]>(
      async ({ accountId, companyId }): Promise<SwitchContextResult> => {
        // Only the two ids are kept; a reason or force flag from the input would break the
        // comparison with the expected context.
        const context = { accountId, companyId };
        if (isSameContext(context, held.context)) return { ...done, status: "noop", context };
        // A real move drops the token, so a token has to be sent after the switch. The noop above
        // leaves it in place.
        Object.assign(held, { context, accessToken: null });
        return { ...done, status: "switched", context };
      },
    ),
    unloadContext: vi.fn<SessionAgent["unloadContext"]>(async () => {
      Object.assign(held, { context: null, accessToken: null });
      return { ...done, status: "unloaded" };
    }),
    updateToken: vi.fn<SessionAgent["updateToken"]>(async ({ accessToken, expectedContext }) => {
      // A null token is taken in any context, so signing out works before or after an unload. A
      // token for a1 at c2 while a1 at c1 is held is refused with a result, not an exception, and
      // changes nothing.
      if (accessToken && !isSameContext(expectedContext, held.context)) return AGENT_FAILED;
      held.accessToken = accessToken;
      return { ...done, status: "updated" };
    }),
    confirmCommittedContext: vi.fn(),
    syncErrorReportIdentity: vi.fn(),
  };
}
