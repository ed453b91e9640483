/*
 * Puts the session coordinator together from its stores, the agent, the browser and the
 * diagnostics, and returns the functions through which the main process uses the session. The
 * coordinator's events come back through `broadcastRenderer`, which brings the error-report
 * identity, the log context and the links up to date before the windows hear of them. The pieces
 * refer to one another through closures over variables that are filled later, so the order of
 * construction matters.
 */
import type { Database } from "@korvane/db";
import type { AppContext } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import type { WriteGate } from "../app/lifecycle/WriteGate.ts";
import type { BroadcastToWindows } from "../app/pageEvents.ts";
import type { UserDataPaths } from "../app/userDataPaths.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";
import { createAppContextStateStore } from "../storage/appContextStateStore.ts";
import type { TelemetryService } from "../telemetry/analytics/createTelemetryService.ts";
import type { Diagnostics } from "../telemetry/createDiagnostics.ts";
import { createAuthEventLogger } from "./createAuthEventLogger.ts";
import { instrumentSessionCoordinator } from "./diagnostics/instrumentSessionCoordinator.ts";
import { LoginDiagnostics } from "./diagnostics/LoginDiagnostics.ts";
import { ErrorReportIdentityPublisher } from "./ErrorReportIdentityPublisher.ts";
import { createIdentityClient } from "./identityClient.ts";
import { confirmSignInLink } from "./links/confirmSignInLink.ts";
import { SessionLinks } from "./links/SessionLinks.ts";
import type { Protection, SessionEvent } from "./session/SessionOperations.ts";
import { agentOperations, type SessionAgent } from "./sessionAgent.ts";
import { createContextStore } from "./stores/contextStore.ts";
import { createSessionFileStore } from "./stores/sessionFileStore.ts";
import { TelemetryIdentityCache } from "./TelemetryIdentityCache.ts";

export interface AuthRuntimeParts {
  shell: Pick<Shell, "secureStorage" | "dialogs">;
  database: Database;
  paths: Pick<UserDataPaths, "authSessionPath" | "appContextPath">;
  identityBaseUrl: string;
  diagnostics: Pick<Diagnostics, "log" | "reporter" | "companySwitchDiagnostics">;
  broadcast: BroadcastToWindows;
  writeGate: Pick<WriteGate, "runWrite">;
  withDraftSaveProtection: Protection;
  browserMode: Pick<BrowserMode, "closeAllBrowserRuntimes" | "blockLaunches" | "syncBrowserErrorReportIdentity">;
  /** Asked at every use, since a restart of the agent replaces its host. */
  getAgent(): SessionAgent | undefined;
  getLanguage(): UiLanguage;
  fetch: typeof fetch;
  now(): number;
}

/** How the rest of the main process reaches the signed-in session. */
export type AuthRuntime = ReturnType<typeof buildAuthRuntime>;

export function buildAuthRuntime(parts: AuthRuntimeParts) {
  const { withDraftSaveProtection, now } = parts;
  const { log, reporter, companySwitchDiagnostics } = parts.diagnostics;
  // One instance is shared by the identity client's fetch, the coordinator and the links, so all
  // three report to the same diagnostics.
  const loginDiagnostics = new LoginDiagnostics(reporter, now);
  const identityClient = createIdentityClient(
    parts.identityBaseUrl,
    loginDiagnostics.createInstrumentedFetch(parts.fetch),
  );
  const errorReportIdentity = new ErrorReportIdentityPublisher((update) => publishIdentity(parts, update));
  // Filled by `setTelemetryService`. A logout that succeeds before then is simply not tracked.
  let telemetry: TelemetryService | undefined;

  function followContext(context: AppContext | null): void {
    errorReportIdentity.setAppContext(context);
    log.setLogContext(context);
    // `links` is declared below the coordinator, so no context may arrive while the coordinator is
    // still being built. A null context clears the identity and the log context but doesn't
    // concern the links.
    if (context) links.onSignedIn();
  }

  // Taken as one tuple, so that comparing `channel` also narrows the type of `payload`.
  async function broadcastRenderer(...[channel, payload]: SessionEvent): Promise<void> {
    // Comes before the broadcast: when the context is a new one, windows receive the changed
    // error-report identity ahead of the switch itself.
    if (channel === IpcChannels.APP_CONTEXT_SWITCH) followContext(payload);
    // A finished logout and an expired session both end the context, though their events go out
    // unchanged.
    if (channel === IpcChannels.AUTH_LOGOUT_COMPLETE || channel === IpcChannels.AUTH_EXPIRED) followContext(null);
    parts.broadcast(channel, payload);
  }

  const coordinator = instrumentSessionCoordinator(
    {
      ...identityClient,
      ...storeOperations(parts),
      ...agentOperations(parts.getAgent, log),
      ...browserOperations(parts),
      broadcastRenderer,
      logEvent: createAuthEventLogger(log),
      onLogoutSucceeded: (properties) => telemetry?.track("main", { event_name: "logout_succeeded", properties }),
      companySwitchDiagnostics,
      runAuthWrite: (write) => parts.writeGate.runWrite(write),
      withDraftSaveProtection,
      now,
    },
    loginDiagnostics,
  );
  // Needs the finished coordinator, which in turn reaches the links only through `followContext`.
  const links = new SessionLinks({
    coordinator,
    diagnostics: loginDiagnostics,
    withDraftSaveProtection,
    // The language is asked for at each confirmation, so a change made since the start counts.
    confirmSignIn: () => confirmSignInLink(parts.shell.dialogs, parts.getLanguage()),
  });
  // Reads the token and context from the coordinator, and fetches through the same identity client
  // as the sign-in.
  const telemetryIdentity = new TelemetryIdentityCache(coordinator, identityClient);

  return {
    coordinator,
    links,
    errorReportIdentity,
    /** All that the agent may ask of the session. */
    mainSupervisorIpcSurface: { ensureFreshSession: coordinator.ensureFreshSession },
    getReadyContext: coordinator.getAppContext,
    getAccessToken: coordinator.getAccessToken,
    // Waits for `ensureFreshSession` and passes on its token alone; if that call fails, so does
    // this one. `getAccessToken` is the way to read the token without such a wait.
    getFreshAccessToken: async (forceRefresh?: boolean) =>
      (await coordinator.ensureFreshSession({ reason: "browser-management", forceRefresh })).accessToken,
    // Wrapped in a function because `get` needs its `this`. The coordinator's functions are handed
    // out bare and so must not depend on theirs.
    getTelemetryIdentity: () => telemetryIdentity.get(),
    refreshTelemetryIdentity: () => telemetryIdentity.refresh(),
    setTelemetryService(service: TelemetryService): void {
      telemetry = service;
    },
    dispose: coordinator.finishRefreshing,
  };
}

/**
 * Gives the functions of two separate stores the names that the coordinator expects. The session
 * store works on a file path with the shell's secure storage, the context store on the database
 * and a path of its own.
 */
function storeOperations({ shell, database, paths, diagnostics, now }: AuthRuntimeParts) {
  const sessionStore = createSessionFileStore(paths.authSessionPath, shell.secureStorage, diagnostics.log);
  const contextStore = createContextStore(createAppContextStateStore(database, now), paths.appContextPath);
  return {
    readPersistedSession: sessionStore.read,
    writePersistedSession: sessionStore.write,
    clearPersistedSession: sessionStore.clear,
    readPersistedContext: contextStore.read,
    writePersistedContext: contextStore.write,
    clearPersistedContext: contextStore.clear,
  };
}

function browserOperations({ browserMode, diagnostics }: AuthRuntimeParts) {
  return {
    blockBrowserLaunches: () => browserMode.blockLaunches(),
    closeBrowserRuntimes: () =>
      browserMode.closeAllBrowserRuntimes().catch((error) => {
        diagnostics.log.error("[bootstrap:auth] closeBrowserRuntimes:", error);
        // Thrown again after logging, so that the coordinator still learns that the browsers were
        // not closed.
        throw error;
      }),
  };
}

/**
 * Passes an identity on to four receivers. The reporter and the windows come first and
 * synchronously, so an error there reaches whoever changed the identity; the agent and the browser
 * extension follow without being waited for, and their failures are only logged.
 */
function publishIdentity(parts: AuthRuntimeParts, update: ErrorReportIdentityUpdate): void {
  const { log, reporter } = parts.diagnostics;
  // The reporter gets the bare identity, the others the whole update, whose generation they need
  // to spot a late one.
  reporter.applyErrorReportIdentity(update.identity);
  parts.broadcast(IpcChannels.ERROR_REPORT_IDENTITY, update);
  // `sync` runs inside `then`, so an error it throws at once is caught just like a rejected
  // promise, and a failure at one target doesn't keep the other from its update.
  const handOver = (target: string, sync: () => unknown) =>
    Promise.resolve()
      .then(sync)
      .catch((error) => log.warn("[auth] the error-report identity was not handed over", { target }, error));
  // With no agent the call yields undefined, which counts as handed over and logs nothing.
  void handOver("utility", () => parts.getAgent()?.syncErrorReportIdentity(update));
  void handOver("browser-extension", () => parts.browserMode.syncBrowserErrorReportIdentity(update));
}
