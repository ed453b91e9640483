import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import { resolveProfilesDir } from "../../profile/browserFolders.ts";
import { listFolder } from "../../profile/clearProfileDir.ts";
import { ProfileProcesses } from "./ProfileProcesses.ts";
import { createSystemProcesses } from "./SystemProcesses.ts";

/**
 * Ends the stores' browsers of an earlier run that was killed together with its watchdog. Until then each would send its
 * requests to where that run had a proxy for it. Never fails.
 */
export async function endLeftBehindBrowsers(
  userDataDir: string,
  { platform, env, logBrowserMode: log }: { platform: string; env: NodeJS.ProcessEnv; logBrowserMode: LogBrowserMode },
): Promise<void> {
  // There the system has ended them with the run that started them.
  if (platform === "win32") return;
  const parts = { system: createSystemProcesses(platform, env), log, now: Date.now };
  async function endIfLeftBehind(profileDir: string): Promise<void> {
    // A browser takes its lock with it, unless it is killed.
    if (await isLocked(profileDir)) await new ProfileProcesses(profileDir, parts).terminateStaleNativeProfile();
  }
  try {
    const companies = await listFolders(resolveProfilesDir(userDataDir));
    const profiles = (await Promise.all(companies.map(listFolders))).flat();
    await Promise.all(profiles.map(endIfLeftBehind));
  } catch (error) {
    log("warn", "[browser-lifecycle] failed to end the browsers of an earlier run", summarizeError(error));
  }
}

async function listFolders(folder: string): Promise<string[]> {
  return (await listFolder(folder)).flatMap((entry) => (entry.isDirectory() ? join(folder, entry.name) : []));
}

function isLocked(profileDir: string): Promise<boolean> {
  return lstat(join(profileDir, "SingletonLock")).then(
    () => true,
    () => false,
  );
}
