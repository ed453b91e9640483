/*
 * Gives the detached watchdog a shell and a log without building the rest of the application. It
 * leaves the service settings unloaded and resolves only when the shell is ready.
 */
import { APP_VERSION } from "#shared/release.ts";
import type { RecoveryTools } from "../companion/runDetachedWatchdog.ts";
import { mainLogPath } from "../main/telemetry/log/logFile.ts";
import { MainLog } from "../main/telemetry/log/MainLog.ts";
import { createAppShell } from "./createAppShell.ts";

export async function createRecoveryTools(): Promise<RecoveryTools> {
  const { shell } = createAppShell();
  const log = new MainLog({
    path: () => mainLogPath(shell.app.path("userData")),
    appVersion: APP_VERSION,
    runtimeVersion: shell.app.versions.shell,
  });
  await shell.app.whenReady();
  return { shell, log };
}
