/*
 * Wires the main process together before the shell is ready: it starts reporting, builds the core
 * and the bootstrap, registers early channels and application listeners, and then waits for the
 * shell. The core and the bootstrap depend on each other, so the core gets closures that look the
 * bootstrap up when called. Deep links are offered to MCP sign-in, and those it doesn't take go to
 * the bootstrap. Once the shell is ready the watchdogs start, and they are marked ready after the
 * migration prompt has finished.
 */
import { type AppContext, findDeepLink } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { DEEP_LINK_SCHEME, RELEASE_CHANNEL } from "#shared/release.ts";
import { isMcpLink } from "../main/agent-host/mcp-oauth/McpOAuthRedirectBroker.ts";
import { showStartupFailedDialog } from "../main/app/bootstrap/startupFailedDialog.ts";
import { registerFileIpc } from "../main/app/files/fileIpc.ts";
import { MissingSoftwareNotices } from "../main/app/system/MissingSoftwareNotices.ts";
import { registerSystemIpc } from "../main/app/system/registerSystemIpc.ts";
import { runStartupMigrationPrompt } from "../main/migration/startupMigrationPrompt.ts";
import { builtFiles } from "./builtFiles.ts";
import { type Bootstrap, createBootstrap } from "./createBootstrap.ts";
import type { EarlyEvents } from "./EarlyEvents.ts";
import { createMainCore, type MainCore } from "./mainCore.ts";
import { guardQuit } from "./quit.ts";

interface Ground extends Pick<MainCore, "shell" | "settings" | "diagnostics" | "profile" | "life"> {
  earlyEvents: EarlyEvents;
}

/** The second half of what precedes the phases. They follow when the shell is ready. */
export function assembleApplication({ earlyEvents, ...ground }: Ground): void {
  const { shell, settings, diagnostics, profile, life } = ground;
  // Comes before the core is built, so reporting has been started by the time the core's objects
  // are constructed.
  diagnostics.startReporting(settings.errorReportDsn);
  if (settings.refused.length > 0) diagnostics.log.warn("[settings] ignored, not acceptable:", settings.refused);

  const core = createMainCore({
    shell,
    settings,
    diagnostics,
    profile,
    life,
    // The const bootstrap is declared further down, so these closures must not be called while
    // createMainCore is still running: reading it then would throw a ReferenceError. As long as
    // there is no window manager the answer is null.
    getMainWindow: (): AppWindow | null => bootstrap.currentServices.windowManager?.getMain() ?? null,
    getMainDatabase: () => bootstrap.currentServices.sqlite,
    getAppContext: (): AppContext | null => bootstrap.currentServices.auth?.getReadyContext() ?? null,
    // A restored session asks for its routing pack before its phase has ended.
    getFreshAccessToken: async (forceRefresh?: boolean): Promise<string | null> =>
      (await bootstrap.whenAuthReady).auth.getFreshAccessToken(forceRefresh),
    showMainWindow: (): void => void bootstrap.handleSecondInstance([]),
  });
  const initialLink = findDeepLink(process.argv, DEEP_LINK_SCHEME);
  // A link meant for MCP sign-in is withheld from the bootstrap, which would otherwise pass it on
  // to the deferred phase as well.
  const bootstrap = createBootstrap(core, initialLink && isMcpLink(initialLink) ? undefined : initialLink);
  if (initialLink) core.mcpOAuth.handleDeepLink(initialLink);
  registerEarlyChannels(core, bootstrap);
  followApplication(core, bootstrap, earlyEvents);
  tellOfMissingSoftware(core);
  void startWhenReady(core, bootstrap);
}

/** The channels that need no phase, or wait for its gate by themselves. */
function registerEarlyChannels(core: MainCore, bootstrap: Bootstrap): void {
  const { shell, paths, ipcRegistry, dataTransfer, language, diagnostics, log } = core;
  const { whenInfrastructureReady, whenAuthReady, whenWindowReady } = bootstrap;
  registerFileIpc(ipcRegistry, shell, language.selectShellLanguage);
  dataTransfer.registerBackupPickerIpc(ipcRegistry);
  registerSystemIpc(ipcRegistry, {
    shell,
    paths,
    language,
    log,
    getAppIdentity: diagnostics.device.getAppIdentity,
    trayHoverBridge: builtFiles.bridge("trayHover"),
    whenInfrastructureReady,
    whenAuthReady,
    whenWindowReady,
  });
}

function followApplication(core: MainCore, bootstrap: Bootstrap, earlyEvents: EarlyEvents): void {
  const { app } = core.shell;
  function onLaunch(argv: string[]): void {
    const link = findDeepLink(argv, DEEP_LINK_SCHEME);
    // Without a link, or with one that MCP sign-in declines by returning false, the whole argument
    // list goes to the bootstrap. A link that is accepted ends here.
    if (!link || !core.mcpOAuth.handleDeepLink(link)) void bootstrap.handleSecondInstance(argv);
  }
  function onLink(url: string): void {
    if (!core.mcpOAuth.handleDeepLink(url)) void bootstrap.routeDeepLink(url);
  }
  // Every quit that is asked for comes about, though it may first wait for the drafts.
  app.on("before-quit", () => app.stopTakingLaunches());
  app.on("before-quit", guardQuit(core, bootstrap));
  app.on("activate", () => void bootstrap.handleActivate());
  app.on("second-instance", onLaunch);
  app.on("open-url", (event, url) => {
    event.preventDefault();
    onLink(url);
  });
  // An exit listener can do only synchronous work, because Node drops whatever is still pending
  // when it returns. That is why the browsers are closed by force at this point.
  process.on("exit", () => core.browserMode.forceCloseAllBrowserRuntimes());
  // Handed over last, when both handlers can already reach the core and the bootstrap.
  earlyEvents.handOver({ onLaunch, onLink });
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
  const { shell, profile, transferJobs, watchdogs, log } = core;
  try {
    await shell.app.whenReady();
  } catch (failure) {
    log.error("[bootstrap] startup failed:", failure);
    // Start-up ends here: without a ready shell neither the watchdogs nor the migration prompt are
    // started.
    return showStartupFailedDialog(failure, shell, log);
  }
  watchdogs.start();
  await runStartupMigrationPrompt(bootstrap, { shell, profile, transferJobs, log, channel: RELEASE_CHANNEL });
  watchdogs.markReady();
}
