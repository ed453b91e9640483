/*
 * Launches and ends the direct browser, and keeps the runtime that stands for its process in a map
 * under its store key. A launch waits its turn in a serial queue, prepares the profile on disk and
 * then spawns the process; the runtime enters the map only once there is a pid. Closing, CDP
 * access and the watchdog's list all work from that map. The entry goes when the process ends, and
 * the kernel is released and the downloads are told at the same moment.
 */
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { DIRECT_RUNTIME_KEY, type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import type { ServiceAddress } from "@korvane/settings";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { KernelManager } from "../kernel/KernelManager.ts";
import {
  defaultLaunchFlags,
  KERNEL_BINARY_PATH_VARIABLE,
  type KernelEnvironment,
} from "../kernel/kernelEnvironment.ts";
import {
  type ApplicationFolders,
  hasExtensionManifest,
  resolveBrowserExtensionDir,
  resolveDirectProfileDir,
  resolveDownloadDir,
} from "../profile/browserFolders.ts";
import { ensureProfilePreferences, patchBookmarkBar } from "../profile/profilePreferences.ts";
import { AgentDownloads, type DownloadEntry } from "./AgentDownloads.ts";
import { browserEnvironment } from "./browserEnvironment.ts";
import { forgetCdpEndpoint } from "./cdpEndpoint.ts";
import { directStartUrl } from "./directStartUrl.ts";
import { directLaunchFlags, mergeChromiumFlags } from "./launchFlags.ts";
import { NativeRuntime, type NativeRuntimeParts, type OnRuntimeClosed } from "./NativeRuntime.ts";
import { type CrashGuard, KernelProcess } from "./processes/KernelProcess.ts";
import { ProfileProcesses } from "./processes/ProfileProcesses.ts";
import { createSystemProcesses, type SystemProcesses } from "./processes/SystemProcesses.ts";
import { logWith } from "./RuntimeLog.ts";
import { retryLaunchOnce } from "./retryLaunchOnce.ts";

export interface ContextRuntimeManagerOptions extends ApplicationFolders {
  /**
   * Readiness is awaited in each attempt. What `retain` returns is called when that browser's
   * process has ended.
   */
  kernelManager: Pick<KernelManager, "ensureReady" | "retain">;
  userDataDir: string;
  shellWeb: ServiceAddress;
  platform: string;
  /** The one that the kernel manager has. Browsers start with it, less our own variables. */
  env: KernelEnvironment;
  /** For Windows' kill-on-close job, which isn't built yet. Other systems have no such thing. */
  createCrashGuard?(): CrashGuard;
  /**
   * In milliseconds, since the runtimes compare it with spans such as 30_000.
   */
  now(): number;
  logBrowserMode: LogBrowserMode;
}

export interface NativeDirectLaunchOptions {
  lifecycleId: string;
  url?: string;
  accountId?: string;
  companyId?: string;
  companyName?: string;
}

/**
 * What is settled before there is a process. `spawnRuntime` adds the rest.
 */
type PreparedLaunch = Pick<NativeRuntimeParts, "kind" | "profile" | "downloadDir" | "onClosed" | "log">;

/**
 * Stands in for a store name when the download folder is resolved, as the direct browser belongs
 * to no store.
 */
const DIRECT_DOWNLOAD_NAME = "普通浏览器";

/** Starts and ends the browsers' processes, and is their only owner. Keys are runtime store keys. */
export class ContextRuntimeManager {
  private readonly runtimes = new Map<string, NativeRuntime>();
  /**
   * Only launches queue here; `closeDirect` acts at once on whatever the map holds.
   */
  private readonly launches = new SerialQueue();
  private readonly downloads: AgentDownloads;
  private readonly system: SystemProcesses;

  constructor(private readonly options: ContextRuntimeManagerOptions) {
    this.downloads = new AgentDownloads(options.now);
    this.system = createSystemProcesses(options.platform);
  }

  /** Returns as soon as the process runs. While it does, a further launch does nothing and its `onClosed` is never called. */
  launchDirect(launch: NativeDirectLaunchOptions, onClosed: OnRuntimeClosed): Promise<void> {
    const { logBrowserMode, now, shellWeb } = this.options;
    const log = logWith(logBrowserMode, { lifecycleId: launch.lifecycleId, runtimeKind: "direct" });
    // A launch that its caller has given up may still be under way when the next one comes.
    return this.launches.run(DIRECT_RUNTIME_KEY, async () => {
      // Checked inside the queue, so that a launch which had to wait sees the browser that the one
      // before it started.
      if (this.runtimes.has(DIRECT_RUNTIME_KEY)) {
        return log("log", "[browser-lifecycle] duplicate native launch ignored", { hasExistingProcess: true });
      }
      const startUrl = directStartUrl(launch.url, shellWeb);
      // Each attempt gets a callback from the retry and not the caller's own, so the retry decides
      // which ending the caller hears of.
      const attempt = (onAttemptClosed: OnRuntimeClosed) =>
        this.launchDirectNative({ ...launch, url: startUrl }, { onClosed: onAttemptClosed, log });
      await retryLaunchOnce(attempt, onClosed, { log, now });
    });
  }

  /** Returns when the process has ended and the launch's `onClosed` was called. */
  async closeDirect(): Promise<void> {
    const runtime = this.runtimes.get(DIRECT_RUNTIME_KEY);
    if (runtime) return runtime.close();
    // A runtime tells the downloads itself through its exit callback, so this is needed only when
    // there is none.
    this.downloads.handleRuntimeGone(DIRECT_RUNTIME_KEY);
    const message = "[browser-lifecycle] native close skipped because process is absent";
    this.options.logBrowserMode("log", message, { runtimeKind: "direct" });
  }

  /** At process exit: kills without waiting. */
  forceCloseAll(): void {
    for (const runtime of this.runtimes.values()) runtime.forceKill();
  }

  /** Null when the runtime has no process. Waits for a browser that is still starting. */
  async getCdpBrowser(target: RuntimeTarget): Promise<NativeCdpBrowser | null> {
    // `??` sees the promise and not its result, so a rejection of `getBrowser` reaches the caller
    // and doesn't turn into null.
    return this.runtimes.get(runtimeStoreKey(target))?.connection.getBrowser() ?? null;
  }

  /**
   * A direct browser with pid 4321 appears as pid 4321 with the role "browser-direct".
   */
  getHealthWatchdogProcesses(): { pid: number; role: string }[] {
    return [...this.runtimes.values()].map(({ parts }) => ({ pid: parts.process.pid, role: `browser-${parts.kind}` }));
  }

  /** Before the machine sleeps, so that a browser which doesn't answer isn't taken for a closed one. */
  suspendNativeRuntimeMonitors(): void {
    for (const { connection } of this.runtimes.values()) connection.stopMonitor();
  }

  /** After it has woken. Never fails. */
  async reconnectNativeRuntimeMonitors(): Promise<void> {
    const connections = [...this.runtimes.values()].map(({ connection }) => connection);
    // All connections are dropped first and then restarted side by side, so that one slow browser
    // doesn't hold up the others.
    for (const connection of connections) connection.disconnect();
    await Promise.all(connections.map((connection) => connection.startMonitor()));
  }

  activateSession(target: RuntimeTarget): void {
    this.downloads.activateSession(target);
  }

  markDownloadFromAgentAction(target: RuntimeTarget, tool: string, params: unknown): void {
    this.downloads.markDownloadFromAgentAction(target, tool, params);
  }

  getActiveSessionId(key: string): string | null {
    return this.downloads.getActiveSessionId(key);
  }

  getDownloads(key: string): DownloadEntry[] {
    return this.downloads.getDownloads(key);
  }

  getDownloadDir(key: string): string | null {
    // Null again once the process has ended, since the folder is known only through the runtime.
    return this.runtimes.get(key)?.parts.downloadDir ?? null;
  }

  /**
   * One attempt. It resolves when the process has been spawned, and a step that throws before that
   * leaves the map without an entry.
   */
  private async launchDirectNative(
    { url, companyId, companyName }: NativeDirectLaunchOptions & { url: string },
    { onClosed, log }: Pick<PreparedLaunch, "onClosed" | "log">,
  ): Promise<void> {
    const { kernelManager, userDataDir, now } = this.options;
    // Comes first, so that a kernel which isn't ready leaves the profile, and a browser that may
    // still use it, untouched.
    await kernelManager.ensureReady();
    const extensionDir = resolveBrowserExtensionDir(this.options);
    // Both go to the log because a folder without a manifest counts as no extension: with true and
    // false, none is loaded below.
    const extension = {
      extensionExists: existsSync(extensionDir),
      extensionManifestExists: hasExtensionManifest(extensionDir),
    };
    log("log", "[korvane][native-lifecycle] preparing native direct browser", extension);

    // `||` and not `??`, so that an empty id takes the fallback too.
    const company = { companyName, companyId: companyId || "dev-company" };
    const store = { storeName: DIRECT_DOWNLOAD_NAME, storeId: DIRECT_RUNTIME_KEY };
    const downloadDir = resolveDownloadDir(userDataDir, { ...company, ...store });
    const profile = new ProfileProcesses(resolveDirectProfileDir(userDataDir), { system: this.system, log, now });
    const launch: PreparedLaunch = { kind: "direct", profile, downloadDir, onClosed, log };
    // Must be finished before the spawn: it ends a browser left over on this profile and writes
    // preferences that the new one reads as it starts.
    await prepareProfile(launch, this.options.logBrowserMode);

    // Told to load an extension that isn't there, the browser greets the user with an error box.
    const flags = directLaunchFlags(profile.profileDir, extension.extensionManifestExists ? extensionDir : undefined);
    const runtime = this.spawnRuntime(DIRECT_RUNTIME_KEY, launch, flags, url);
    // Not awaited, so that the launch returns while the browser is still starting.
    void runtime.connection.startMonitor();
  }

  /**
   * Nothing is awaited between the spawn and the map entry. Otherwise an early exit could delete
   * the key before it is set, and a dead runtime would stay in the map.
   */
  private spawnRuntime(key: string, launch: PreparedLaunch, flags: string[], startUrl: string): NativeRuntime {
    const { env, kernelManager, createCrashGuard, shellWeb, logBrowserMode, now } = this.options;
    // Read at each spawn and not in the constructor, as the object is shared with the kernel
    // manager and may have changed since.
    const binaryPath = env[KERNEL_BINARY_PATH_VARIABLE];
    if (!binaryPath) throw new Error("KERNEL_NOT_INSTALLED");
    // The address follows the switches as a plain argument, which Chromium opens as a page.
    const args = [...mergeChromiumFlags(defaultLaunchFlags(env), flags), startUrl];
    launch.log("log", `[korvane][native-lifecycle] spawning native ${launch.kind} browser`);
    const browserEnv = browserEnvironment(env, this.system.platform);
    const process = KernelProcess.spawn({ binaryPath, args, env: browserEnv, createCrashGuard, log: launch.log });
    if (!process) throw new Error(`failed to spawn native ${launch.kind} browser process (no pid)`);
    // Two attempts share one lifecycle id, so the pid tells their lines apart.
    const log = logWith(launch.log, { processPid: process.pid });
    log("log", `[korvane][native-lifecycle] native ${launch.kind} browser spawned`);

    // Taken only after the pid check and given back in `onClosed`, so that a failed spawn doesn't
    // hold on to the kernel.
    const releaseKernel = kernelManager.retain();
    const runtime = new NativeRuntime({
      ...launch,
      process,
      system: this.system,
      browserOptions: { shellWebOrigin: shellWeb.url, logBrowserMode },
      downloadObserver: {
        onBegin: (event) => this.downloads.handleDownloadBegin(key, event),
        onProgress: (event) => this.downloads.handleDownloadProgress(event),
      },
      // The entry goes first and the caller hears last: one that launches again from its callback
      // no longer finds the old runtime.
      onClosed: (closeCause) => {
        this.runtimes.delete(key);
        this.downloads.handleRuntimeGone(key);
        releaseKernel();
        launch.onClosed(closeCause);
      },
      log,
      now,
    });
    this.runtimes.set(key, runtime);
    return runtime;
  }
}

/**
 * If any step but the bookmark bar fails, the attempt fails before a process is spawned.
 */
async function prepareProfile({ profile, downloadDir, log }: PreparedLaunch, logBrowserMode: LogBrowserMode) {
  const { profileDir } = profile;
  await mkdir(downloadDir, { recursive: true });
  // First, since a browser writes its preferences as it ends.
  await profile.terminateStaleNativeProfile();
  await ensureProfilePreferences(profileDir, downloadDir, logBrowserMode);
  // The browser works without this, so a failure is logged and the launch goes on.
  await patchBookmarkBar(profileDir).catch((error) => {
    log("warn", "[browser-mode] failed to configure bookmark bar", { profileDir, ...summarizeError(error) });
  });
  // Comes after the old browser has ended. An endpoint that it left behind could otherwise be
  // taken for the new browser's.
  await forgetCdpEndpoint(profileDir);
}
