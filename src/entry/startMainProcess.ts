import { dirname } from "node:path";
import { makePrivateFolder } from "@korvane/files";
import { type AppContext, findDeepLink } from "@korvane/protocol";
import type { AppWindow, Shell } from "@korvane/shell";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { DEEP_LINK_SCHEME, RELEASE_CHANNEL } from "#shared/release.ts";
import { isMcpLink } from "../main/agent-host/mcp-oauth/McpOAuthRedirectBroker.ts";
import { getAppProfile } from "../main/app/appProfile.ts";
import { type ChosenProfile, chooseProfile, DATA_RECOVERY_FLAG } from "../main/app/bootstrap/recoveryProfile.ts";
import { showStartupFailedDialog } from "../main/app/bootstrap/startupFailedDialog.ts";
import { ensureLocalServices } from "../main/app/ensureLocalServices.ts";
import { registerFileIpc } from "../main/app/files/fileIpc.ts";
import { createUncaughtExceptionHandler } from "../main/app/lifecycle/uncaughtExceptions.ts";
import { MissingSoftwareNotices } from "../main/app/system/MissingSoftwareNotices.ts";
import { registerSystemIpc } from "../main/app/system/registerSystemIpc.ts";
import { resolveUserDataPaths } from "../main/app/userDataPaths.ts";
import { runStartupMigrationPrompt } from "../main/migration/startupMigrationPrompt.ts";
import { createDiagnostics, type Diagnostics } from "../main/telemetry/createDiagnostics.ts";
import { builtFiles } from "./builtFiles.ts";
import { createAppShell, LOCAL_SERVICES_DIR } from "./createAppShell.ts";
import { type Bootstrap, createBootstrap } from "./createBootstrap.ts";
import { createMainCore, type MainCore } from "./mainCore.ts";
import { guardQuit } from "./quit.ts";

/** The first half of start-up, in one synchronous stretch. The phases follow when the shell is ready. */
export function startMainProcess(): void {
  const { shell, getSettings } = createAppShell();
  const life = { isQuitting: false };
  const diagnostics = createDiagnostics({ shell, isQuitting: () => life.isQuitting });
  watchForFailures(shell, diagnostics);

  const profile = chooseProfile(shell.app, process.argv);
  shell.windowsOnly?.setUserModelId(getAppProfile(RELEASE_CHANNEL).windowsAppId);
  keepFoldersPrivate(shell, diagnostics);
  try {
    // The crash session and the queue of reports belong to the launch that holds the lock; a second leaves them alone.
    if (shell.app.requestSingleInstanceLock()) assemble({ shell, settings: getSettings(), diagnostics, profile, life });
    else shell.app.quit();
  } catch (failure) {
    diagnostics.recordEarlyFailure(failure);
    void failBeforePhases(failure, shell, diagnostics);
  }
}

function assemble(ground: Pick<MainCore, "shell" | "settings" | "diagnostics" | "profile" | "life">): void {
  const { shell, settings, diagnostics, profile, life } = ground;
  diagnostics.startReporting(settings.errorReportDsn);
  if (settings.refused.length > 0) diagnostics.log.warn("[settings] ignored, not acceptable:", settings.refused);

  const core = createMainCore({
    shell,
    settings,
    diagnostics,
    profile,
    life,
    localServicesStarted: settings.local ? startLocalServices(shell, profile, diagnostics) : Promise.resolve(),
    getMainWindow: (): AppWindow | null => bootstrap.currentServices.windowManager?.getMain() ?? null,
    getMainDatabase: () => bootstrap.currentServices.sqlite,
    getAppContext: (): AppContext | null => bootstrap.currentServices.auth?.getReadyContext() ?? null,
    // A restored session asks for its routing pack before its phase has ended.
    getFreshAccessToken: async (): Promise<string | null> => (await bootstrap.whenAuthReady).auth.getFreshAccessToken(),
    showMainWindow: (): void => void bootstrap.handleSecondInstance([]),
  });
  const initialLink = findDeepLink(process.argv, DEEP_LINK_SCHEME);
  const bootstrap = createBootstrap(core, initialLink && isMcpLink(initialLink) ? undefined : initialLink);
  if (initialLink) core.mcpOAuth.handleDeepLink(initialLink);
  registerEarlyChannels(core, bootstrap);
  followApplication(core, bootstrap);
  tellOfMissingSoftware(core);
  void startWhenReady(core, bootstrap);
}

/** They hold chats, drafts and the log. */
function keepFoldersPrivate({ app }: Shell, { folder, log }: Diagnostics): void {
  const { userDataDir, healthJournalPath } = resolveUserDataPaths(app.path("userData"));
  for (const path of [userDataDir, dirname(healthJournalPath), dirname(folder)]) {
    try {
      makePrivateFolder(path);
    } catch (error) {
      // Some file systems know no rights. A folder that is of no use at all fails the next step.
      log.warn("[bootstrap] a folder could not be made private:", error);
    }
  }
}

function failBeforePhases(failure: unknown, shell: Shell, { log }: Diagnostics): Promise<void> {
  log.error("[bootstrap] startup failed:", failure);
  return showStartupFailedDialog(failure, shell, log);
}

function startLocalServices({ app }: Shell, profile: ChosenProfile, { log }: Diagnostics): Promise<void> {
  return ensureLocalServices({
    dir: LOCAL_SERVICES_DIR,
    serverCommand: [app.path("exe"), builtFiles.localServices],
    applicationCommand: [app.path("exe"), app.path("app"), ...(profile.onRecoveryProfile ? [DATA_RECOVERY_FLAG] : [])],
    env: process.env,
    log,
  });
}

function watchForFailures(shell: Shell, diagnostics: Diagnostics): void {
  const { log, reporter, crashSession, recordEarlyFailure, shipCrashSnapshot } = diagnostics;
  async function deliverFatalReport() {
    crashSession.markFatalReported();
    await Promise.all([reporter.flush(), raceWithTimeout(shipCrashSnapshot)]);
  }
  const handling = { shell, log, reporter, recordEarlyFailure, deliverFatalReport };
  process.on("uncaughtException", createUncaughtExceptionHandler(handling));
  process.on("unhandledRejection", (reason) => log.error("[main][unhandledRejection]", reason));
  diagnostics.watchProcesses();
}

/** The channels that need no phase, or wait for its gate by themselves. */
function registerEarlyChannels(core: MainCore, bootstrap: Bootstrap): void {
  const { shell, ipcRegistry, dataTransfer, language, diagnostics } = core;
  const { whenInfrastructureReady, whenAuthReady, whenWindowReady } = bootstrap;
  registerFileIpc(ipcRegistry, shell, language.selectShellLanguage);
  dataTransfer.registerBackupPickerIpc(ipcRegistry);
  registerSystemIpc(ipcRegistry, {
    ...core,
    getAppIdentity: diagnostics.device.getAppIdentity,
    trayHoverBridge: builtFiles.bridge("trayHover"),
    whenInfrastructureReady,
    whenAuthReady,
    whenWindowReady,
  });
}

function followApplication(core: MainCore, bootstrap: Bootstrap): void {
  const { app } = core.shell;
  // Every quit that is asked for comes about, though it may first wait for the drafts.
  app.on("before-quit", () => app.stopTakingLaunches());
  app.on("before-quit", guardQuit(core, bootstrap));
  app.on("activate", () => void bootstrap.handleActivate());
  app.on("second-instance", (argv) => {
    const link = findDeepLink(argv, DEEP_LINK_SCHEME);
    if (!link || !core.mcpOAuth.handleDeepLink(link)) void bootstrap.handleSecondInstance(argv);
  });
  app.on("open-url", (event, url) => {
    event.preventDefault();
    if (!core.mcpOAuth.handleDeepLink(url)) void bootstrap.routeDeepLink(url);
  });
  process.on("exit", () => core.browserMode.forceCloseAllBrowserRuntimes());
}

function tellOfMissingSoftware({ shell, paths, language, log }: MainCore): void {
  const notices = new MissingSoftwareNotices({
    shell,
    keyringNoticePath: paths.keyringNoticePath,
    getLanguage: language.selectShellLanguage,
    log,
  });
  shell.app.on("software-missing", (missing) => void notices.tell(missing));
}

async function startWhenReady(core: MainCore, bootstrap: Bootstrap): Promise<void> {
  const { shell, diagnostics, watchdogs } = core;
  try {
    await shell.app.whenReady();
  } catch (failure) {
    return failBeforePhases(failure, shell, diagnostics);
  }
  watchdogs.start();
  await runStartupMigrationPrompt(bootstrap, { ...core, channel: RELEASE_CHANNEL });
  watchdogs.markReady();
}
