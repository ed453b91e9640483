import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { type BeforeQuitGuard, createBeforeQuitGuard } from "../main/app/lifecycle/beforeQuitGuard.ts";
import { gracefulShutdown } from "../main/app/lifecycle/gracefulShutdown.ts";
import type { Bootstrap } from "./createBootstrap.ts";
import type { MainCore } from "./mainCore.ts";

/** What isn't removed by then is removed by the next start. */
const PACKING_STOP_LIMIT_MS = 5000;

export function guardQuit(core: MainCore, bootstrap: Bootstrap): BeforeQuitGuard {
  return createBeforeQuitGuard({
    protect: core.drafts.withDraftSaveProtectionForQuit,
    isUpdateQuit: () => core.updates.isUpdateQuitStarted(),
    onUpdateShutdownTimeout: () => core.log.warn("[updater] Update shutdown timed out; continuing quit"),
    shutdown: () => runQuitShutdown(core, bootstrap),
    quit: () => core.shell.app.quit(),
  });
}

async function runQuitShutdown(core: MainCore, { currentServices }: Bootstrap): Promise<void> {
  const { diagnostics, log, reporter, watchdogs, ipcRegistry } = core;
  const { windowManager, trayManager, auth, sqlite } = currentServices;
  core.life.isQuitting = true;
  // For good: the agent outlives the browsers by a stage, and its next call would launch one again.
  core.browserMode.blockLaunches();
  watchdogs.announce("quit-requested");
  try {
    diagnostics.crashSession.settleCleanExit();
    diagnostics.companySwitchDiagnostics.dispose();
    const abandonedUpdate = core.updates.getPendingMandatoryUpdateNotice();
    if (abandonedUpdate) log.warn("[update-telemetry] update_abandoned", abandonedUpdate);
    windowManager?.allowCloseForQuit();
    trayManager?.destroy();
    await raceWithTimeout(() => core.dataTransfer.stopPacking(), PACKING_STOP_LIMIT_MS);

    await gracefulShutdown(
      { ipcRegistry, authRuntime: auth, browsers: core.browserMode, agent: core.agentRef, sqlite },
      { onStage: (stage) => watchdogs.announce(stage), log, reporter, flushReports: reporter.flush },
    );
  } catch (error) {
    log.error("[main] gracefulShutdown failed:", error);
  }
  await core.mcpOAuth.close();
  await watchdogs.announceOrderedExit();
}
