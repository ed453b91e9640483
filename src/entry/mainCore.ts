/*
 * Builds the long-lived objects of the main process and returns them together with the parts it
 * was given. What a phase supplies later, such as the window, the database or the agent, is
 * reached through getters or agentRef at the moment of use. Objects such as agentRef, writeGate
 * and drafts are single instances handed to several users, so these see the same state.
 * Construction also has effects of its own: it registers early IPC handlers and listens for the
 * signals that end the session.
 */
import type { Database } from "@korvane/db";
import { type AppContext, findDeepLink } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { AppWindow, Shell } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import { AgentRef } from "../main/agent-host/AgentRef.ts";
import { createMcpOAuth } from "../main/agent-host/mcp-oauth/createMcpOAuth.ts";
import type { ChosenProfile } from "../main/app/bootstrap/recoveryProfile.ts";
import { UrlScheme } from "../main/app/bootstrap/UrlScheme.ts";
import { IpcRegistry } from "../main/app/IpcRegistry.ts";
import { createDraftProtections } from "../main/app/lifecycle/draftProtections.ts";
import { createDraftSaveRequester } from "../main/app/lifecycle/draftSaveRequester.ts";
import { WriteGate } from "../main/app/lifecycle/WriteGate.ts";
import { whenFirstWindowLoads } from "../main/app/lifecycle/whenFirstWindowLoads.ts";
import { createBroadcast } from "../main/app/pageEvents.ts";
import { ShellLanguage } from "../main/app/system/ShellLanguage.ts";
import { resolveUserDataPaths } from "../main/app/userDataPaths.ts";
import { Watchdogs } from "../main/app/watchdog/Watchdogs.ts";
import { createBrowserMode } from "../main/browser-mode/browserMode.ts";
import { createDataTransfer } from "../main/data-transfer/dataTransfer.ts";
import { inTransferWorker } from "../main/data-transfer/inTransferWorker.ts";
import { RunningBackups } from "../main/data-transfer/RunningBackups.ts";
import type { Diagnostics } from "../main/telemetry/createDiagnostics.ts";
import { Updates } from "../main/update/updates.ts";
import { builtFiles } from "./builtFiles.ts";

/** What there is one of in the main process and what needs no start-up phase. Every phase gets it. */
export type MainCore = ReturnType<typeof createMainCore>;

interface MainCoreParts {
  shell: Shell;
  settings: ServiceSettings;
  diagnostics: Diagnostics;
  profile: ChosenProfile;
  /** Set when the shutdown starts, and never cleared. */
  life: { isQuitting: boolean };
  getMainWindow(): AppWindow | null;
  /** Missing until the infrastructure phase has opened it. */
  getMainDatabase(): Database | undefined;
  getAppContext(): AppContext | null;
  getFreshAccessToken(forceRefresh?: boolean): Promise<string | null>;
  showMainWindow(): void;
}

export function createMainCore(parts: MainCoreParts) {
  const { shell, settings, life, getMainWindow, getMainDatabase, getAppContext, getFreshAccessToken } = parts;
  const { platform, app } = shell;
  const { log, reporter } = parts.diagnostics;
  const paths = resolveUserDataPaths(app.path("userData"));
  const ipcRegistry = new IpcRegistry(shell.channels);
  // One promise for several waiters: browser mode gets it here, and the agent phase refreshes the
  // telemetry identity after it.
  const firstWindowLoads = whenFirstWindowLoads(app);
  const language = new ShellLanguage(() => app.systemLocale());
  const browserMode = createBrowserMode({
    shell,
    settings,
    env: process.env,
    log,
    pluginWorkerPath: builtFiles.processEntry("managed-plugin-extract-worker"),
    logBrowserMode: parts.diagnostics.browserLog.logBrowserMode,
    getAppContext,
    getFreshAccessToken,
    firstWindowLoads,
  });
  const broadcast = createBroadcast(shell.windows, log);
  const updates = new Updates({
    shell,
    settings,
    paths,
    env: process.env,
    arch: process.arch,
    log,
    reporter,
    broadcast,
    getAppContext,
    flushReports: () => reporter.flush(2000),
    // The order matters: the crash session is settled as clean, the watchdogs are told and
    // awaited, and only then does the process end with code 0. Exiting earlier could cut the
    // announcement short. This must not be called before the const watchdogs below has its value.
    async exitInOrder() {
      parts.diagnostics.crashSession.settleCleanExit();
      await watchdogs.announceOrderedExit();
      return app.exit(0);
    },
    fetch,
    now: Date.now,
  });
  updates.registerEarlyIpc(ipcRegistry);
  const agentRef = new AgentRef({ testTagPath: paths.testTagPath, isQuitting: () => life.isQuitting, log });

  const draftSaves = createDraftSaveRequester({ getRenderer: getMainWindow });
  // The id of the sending window goes along with the result, so the requester can tell which
  // window has answered.
  ipcRegistry.on(IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE_RESULT, ({ window }, result) =>
    draftSaves.acknowledge(window.id, result),
  );

  const mcpOAuth = createMcpOAuth(
    {
      openAuthorizationUrl: (url) => shell.desktop.openExternal(url),
      bringToFront: parts.showMainWindow,
      // Gives false, without sending, when there is no agent or its supervisor isn't in the
      // running state. The agent phase flushes pending callbacks after starting the agent and
      // again when its context is ready, which gives a message refused here another chance.
      sendToAgent(message) {
        const supervisor = agentRef.current?.supervisor;
        if (supervisor?.getState() !== "running") return false;
        supervisor.send(message);
        return true;
      },
    },
    log,
  );

  // This object and updates refer to each other, but only from inside functions, so neither is
  // read before both exist.
  const watchdogs: Watchdogs = new Watchdogs({
    shell,
    env: process.env,
    observerEntryPath: builtFiles.processEntry("healthObserver"),
    diagnosticsPath: paths.healthJournalPath,
    isQuitting: () => life.isQuitting,
    isUpdateQuit: () => updates.isUpdateQuitStarted(),
    // The list is put together anew on each call, so it reflects the agent and the browsers of
    // that moment. Without an agent its first part is empty.
    getChildProcesses: () => [
      ...(agentRef.current?.getHealthWatchdogProcesses() ?? []),
      ...browserMode.getBrowserHealthWatchdogProcesses(),
    ],
    log,
    reporter,
  });

  const writeGate = new WriteGate();
  const { dialogs } = shell;
  // An aborted signal stays aborted, so a backup that begins after the signal came can still see
  // that the session is ending.
  const sessionEnd = new AbortController();
  // Known before the shell's own listeners begin the quit.
  for (const name of ["SIGTERM", "SIGHUP"] as const) process.prependListener(name, () => sessionEnd.abort());
  const endOfSession = sessionEnd.signal;
  const backups = new RunningBackups({ dialogs, getLanguage: language.selectShellLanguage, endOfSession, log });
  const drafts = createDraftProtections(draftSaves, { platform, log, letBackupsEnd: () => backups.letEnd() });
  const { userDataDir } = paths;
  const followedLink = findDeepLink(process.argv, DEEP_LINK_SCHEME);
  // Drops the executable's path and the link this launch was opened with: [app, --flag, link]
  // becomes [--flag]. Data transfer gets these arguments and so doesn't see a link that has
  // already been followed. When there was no link, no argument equals followedLink and all of them
  // are kept.
  const args = process.argv.slice(1).filter((argument) => argument !== followedLink);
  // The same job runner serves data transfer below and the migration prompt at start-up.
  const transferJobs = inTransferWorker(builtFiles.processEntry("data-transfer-worker"));
  return {
    ...parts,
    log,
    reporter,
    paths,
    ipcRegistry,
    firstWindowLoads,
    broadcast,
    language,
    writeGate,
    drafts,
    urlScheme: new UrlScheme({
      scheme: DEEP_LINK_SCHEME,
      platform,
      app,
      launcher: updates.releaseFolder?.launcher,
      log,
    }),
    watchdogs,
    agentRef,
    mcpOAuth,
    browserMode,
    updates,
    transferJobs,
    dataTransfer: createDataTransfer({
      shell,
      profile: parts.profile,
      getMainDatabase,
      whenLanguageTold: language.whenNextTold,
      userDataDir,
      args,
      agentRef,
      browserMode,
      writeGate,
      drafts,
      backups,
      transferJobs,
      log,
    }),
  };
}
