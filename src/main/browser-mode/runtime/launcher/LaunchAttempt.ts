import { existsSync } from "node:fs";
import {
  type ApplicationFolders,
  hasExtensionManifest,
  resolveBrowserExtensionDir,
} from "../profile/browserFolders.ts";
import type { OnRuntimeClosed } from "./NativeRuntime.ts";
import type { NativeRuntimes, NativeRuntimesOptions } from "./NativeRuntimes.ts";
import type { RuntimeLog } from "./RuntimeLog.ts";

export interface LaunchSurroundings extends NativeRuntimesOptions, ApplicationFolders {
  userDataDir: string;
}

/** What one try at starting a browser works with. */
export interface LaunchAttempt {
  surroundings: LaunchSurroundings;
  runtimes: NativeRuntimes;
  onClosed: OnRuntimeClosed;
  log: RuntimeLog;
}

/**
 * Waits for the kernel, and gives our extension's folder if it is there: told to load one that isn't, the browser
 * greets the user with an error box.
 */
export async function beginAttempt({ surroundings, log }: LaunchAttempt, kind: "store" | "direct", details?: object) {
  await surroundings.kernelManager.ensureReady();
  const extensionDir = resolveBrowserExtensionDir(surroundings);
  const extensionManifestExists = hasExtensionManifest(extensionDir);
  log("log", `[korvane][native-lifecycle] preparing native ${kind} browser`, {
    extensionExists: existsSync(extensionDir),
    extensionManifestExists,
    browserServerPort: surroundings.getBrowserServerPort(),
    ...details,
  });
  return extensionManifestExists ? extensionDir : undefined;
}
