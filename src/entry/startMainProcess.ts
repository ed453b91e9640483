import { basename, dirname } from "node:path";
import { makePrivateFolder } from "@korvane/files";
import type { Shell } from "@korvane/shell";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { getAppProfile } from "../main/app/appProfile.ts";
import { chooseProfile } from "../main/app/bootstrap/recoveryProfile.ts";
import { showStartupFailedDialog } from "../main/app/bootstrap/startupFailedDialog.ts";
import { keepCompiledCode } from "../main/app/keepCompiledCode.ts";
import { createUncaughtExceptionHandler } from "../main/app/lifecycle/uncaughtExceptions.ts";
import { resolveUserDataPaths } from "../main/app/userDataPaths.ts";
import { createDiagnostics, type Diagnostics } from "../main/telemetry/createDiagnostics.ts";
import { createAppShell } from "./createAppShell.ts";
import { EarlyEvents } from "./EarlyEvents.ts";

/**
 * Up to the lock, in one synchronous stretch. With the lock the shell starts the browser that draws our windows, and
 * most of our own code is loaded beside it.
 */
export async function startMainProcess(): Promise<void> {
  const { shell, loadSettings } = createAppShell();
  const life = { isQuitting: false };
  const diagnostics = createDiagnostics({ shell, isQuitting: () => life.isQuitting });
  watchForFailures(shell, diagnostics);

  const profile = chooseProfile(shell.app, process.argv);
  shell.windowsOnly?.setUserModelId(getAppProfile(RELEASE_CHANNEL).windowsAppId);
  keepFoldersPrivate(shell, diagnostics);
  let earlyEvents: EarlyEvents | undefined;
  try {
    // The crash session and the queue of reports belong to the launch that holds the lock; a second leaves them alone.
    if (!shell.app.requestSingleInstanceLock()) return shell.app.quit();
    const settingsLoad = loadSettings(async (wanted) => {
      const { startLocalServices } = await import("./startLocalServices.ts");
      return startLocalServices(wanted, { shell, profile, diagnostics });
    });
    earlyEvents = new EarlyEvents(shell.app);
    // The build names this file after its content, and so after all that it loads.
    keepCompiledCode(resolveUserDataPaths(shell.app.path("userData")).compiledCodeDir, basename(import.meta.url));
    const [settings, { assembleApplication }] = await Promise.all([settingsLoad, import("./assembleApplication.ts")]);
    assembleApplication({ shell, settings, diagnostics, profile, life, earlyEvents });
  } catch (failure) {
    diagnostics.recordEarlyFailure(failure);
    diagnostics.log.error("[bootstrap] startup failed:", failure);
    // Nobody will take them up, and a held quit would leave only the dialog's button to end this.
    earlyEvents?.handOver({ onLaunch() {}, onLink() {} });
    void showStartupFailedDialog(failure, shell, diagnostics.log);
  }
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
