import {
  DIRECT_RUNTIME_KEY,
  type DownloadEntry,
  type DownloadReport,
  type RuntimeTarget,
  runtimeStoreKey,
  targetFromStoreId,
} from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import {
  resolveCompanyProfilesDir,
  resolveDirectProfileDir,
  resolveStoreProfileDir,
} from "../profile/browserFolders.ts";
import { listFolder } from "../profile/clearProfileDir.ts";
import { AgentDownloads } from "./AgentDownloads.ts";
import { attemptDirectLaunch, type NativeDirectLaunchOptions } from "./attemptDirectLaunch.ts";
import { attemptStoreLaunch, type NativeStoreLaunch, type NativeStoreLaunchOptions } from "./attemptStoreLaunch.ts";
import type { Cookie } from "./cookies/cookieDomain.ts";
import type { PageObserver } from "./hooks/PageHooks.ts";
import type { LaunchAttempt, LaunchSurroundings } from "./LaunchAttempt.ts";
import type { OnRuntimeClosed } from "./NativeRuntime.ts";
import { NativeRuntimes } from "./NativeRuntimes.ts";
import { focusNativeBrowserWindow } from "./processes/focusNativeBrowserWindow.ts";
import { createSystemProcesses, type SystemProcesses } from "./processes/SystemProcesses.ts";
import { logWith } from "./RuntimeLog.ts";
import { retryLaunchOnce } from "./retryLaunchOnce.ts";
import { directStartUrl } from "./startUrls.ts";

export interface BrowserLauncherOptions extends LaunchSurroundings {
  platform: string;
  /** The main log. */
  log: Logger;
}

/** Starts and ends the browsers' processes, and is their only owner. Keys are runtime store keys. */
export class BrowserLauncher {
  private readonly runtimes: NativeRuntimes;
  /** A launch that its caller has given up may still be under way when the next one comes. */
  private readonly launches = new SerialQueue();
  private readonly cookiesBeforeClose = new Map<string, Cookie[]>();
  private readonly downloads = new AgentDownloads();
  private readonly system: SystemProcesses;

  constructor(private readonly options: BrowserLauncherOptions) {
    this.system = createSystemProcesses(options.platform, options.env);
    this.runtimes = new NativeRuntimes(options, this.system, this.downloads);
  }

  /**
   * Returns when the store shows the security check and has its cookies. `onClosed` is called once when its process
   * has ended, which may be before this settles. While it runs, a further launch does nothing and hears nothing.
   */
  launchStore(
    launch: NativeStoreLaunchOptions,
    onClosed: OnRuntimeClosed,
    onCookiesSnapshot?: (cookies: Cookie[]) => void,
  ): Promise<NativeStoreLaunch> {
    const { storeId, lifecycleId, isLaunchCurrent } = launch;
    const keepSnapshot = (cookies: Cookie[]) => {
      this.cookiesBeforeClose.set(storeId, cookies);
      onCookiesSnapshot?.(cookies);
    };
    return this.launches.run(storeId, async () => {
      const profileDir = resolveStoreProfileDir(this.options.userDataDir, launch);
      if (!this.options.shellWeb.configured) throw new Error("No shell web host is configured for the security check");
      this.runtimes.assertLaunchCurrent({ profileDir, isLaunchCurrent });
      if (this.isRunning(storeId, profileDir)) return { exitIp: null };
      this.cookiesBeforeClose.delete(storeId);
      const tryOnce = (attempt: LaunchAttempt) => attemptStoreLaunch(launch, keepSnapshot, attempt);
      return this.launchWithRetry({ lifecycleId, runtimeKind: "store" }, tryOnce, onClosed);
    });
  }

  /** Returns as soon as the process runs. While it does, a further launch does nothing and hears nothing. */
  launchDirect(launch: NativeDirectLaunchOptions, onClosed: OnRuntimeClosed): Promise<void> {
    return this.launches.run(DIRECT_RUNTIME_KEY, async () => {
      const profileDir = resolveDirectProfileDir(this.options.userDataDir);
      this.runtimes.assertLaunchCurrent({ profileDir });
      if (this.isRunning(DIRECT_RUNTIME_KEY, profileDir)) return;
      const startUrl = directStartUrl(launch.url, this.options);
      const tryOnce = (attempt: LaunchAttempt) => attemptDirectLaunch(launch, startUrl, attempt);
      await this.launchWithRetry({ lifecycleId: launch.lifecycleId, runtimeKind: "direct" }, tryOnce, onClosed);
    });
  }

  /** Returns when the process has ended. A launch that is still under way tells its `onClosed` a moment later. */
  closeStore(storeId: string): Promise<void> {
    return this.close(storeId);
  }

  closeDirect(): Promise<void> {
    return this.close(DIRECT_RUNTIME_KEY);
  }

  async closeAllStores(): Promise<void> {
    const stores = this.runtimes.all().filter(({ parts }) => parts.kind === "store");
    const outcomes = await Promise.allSettled(stores.map((store) => store.close()));
    const failures = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, "Some native store browsers did not exit");
  }

  /** At process exit: kills without waiting. */
  forceCloseAll(): void {
    for (const runtime of this.runtimes.all()) runtime.forceKill();
  }

  /** Closes the browser and signs it out of everything; its bookmarks stay. Without a key: all the company's stores. */
  async clearProfile(key: string | undefined, companyId = ""): Promise<void> {
    const { userDataDir } = this.options;
    if (key === DIRECT_RUNTIME_KEY) return this.runtimes.clearStoppedProfile(resolveDirectProfileDir(userDataDir));
    if (key !== undefined) {
      const profileDir = resolveStoreProfileDir(userDataDir, { companyId, storeId: key });
      this.cookiesBeforeClose.delete(key);
      return this.runtimes.clearStoppedProfile(profileDir);
    }
    const entries = await listFolder(resolveCompanyProfilesDir(userDataDir, companyId));
    const stores = entries.filter((entry) => entry.isDirectory() && entry.name !== DIRECT_RUNTIME_KEY);
    await Promise.all(stores.map(({ name }) => this.clearProfile(name, companyId)));
  }

  /** The store's last snapshot, once. Nothing if it had none, which isn't the same as having no cookies. */
  takeCookiesBeforeClose(storeId: string): Cookie[] | undefined {
    const cookies = this.cookiesBeforeClose.get(storeId);
    this.cookiesBeforeClose.delete(storeId);
    return cookies;
  }

  /** Forgets the last snapshot, and the browser that runs now gives no further one. */
  discardCookieSnapshots(storeId: string): void {
    this.runtimes.get(storeId)?.stopCookieSnapshots();
    this.cookiesBeforeClose.delete(storeId);
  }

  /** Null when the runtime has no process. Waits for a browser that is still starting. */
  async getCdpBrowser(target: RuntimeTarget): Promise<NativeCdpBrowser | null> {
    return this.runtimes.get(runtimeStoreKey(target))?.connection.getBrowser() ?? null;
  }

  /** It hears of the pages that are open, and of each that opens or changes while this browser runs. Never fails. */
  async registerNativePageObserver(target: RuntimeTarget, observer: PageObserver): Promise<void> {
    await this.runtimes.get(runtimeStoreKey(target))?.observePages(observer);
  }

  /** It gets the browser as soon as that answers, and again after each wake-up. */
  registerConnectionObserver(target: RuntimeTarget, observer: (browser: NativeCdpBrowser) => unknown): void {
    this.runtimes.get(runtimeStoreKey(target))?.connection.observe(observer);
  }

  /** Brings the window to the front. Never fails. */
  focusStore(storeId: string): Promise<void> {
    return this.focus(storeId, { target: "store", storeId });
  }

  focusDirect(): Promise<void> {
    return this.focus(DIRECT_RUNTIME_KEY, { target: "direct" });
  }

  getHealthWatchdogProcesses(): { pid: number; role: string }[] {
    return this.runtimes.all().map(({ parts }) => ({ pid: parts.process.pid, role: `browser-${parts.kind}` }));
  }

  /** Before the machine sleeps, so that a browser which doesn't answer isn't taken for a closed one. */
  suspendNativeRuntimeMonitors(): void {
    for (const { connection } of this.runtimes.all()) connection.stopMonitor();
  }

  /** After it has woken. Never fails. */
  async reconnectNativeRuntimeMonitors(): Promise<void> {
    await Promise.all(this.runtimes.all().map(({ connection }) => connection.wake()));
  }

  activateSession(target: RuntimeTarget): void {
    this.downloads.activateSession(target);
  }

  markDownloadFromAgentAction(target: RuntimeTarget, tool: string, params: unknown): void {
    this.downloads.markDownloadFromAgentAction(target, tool, params);
  }

  handleExtensionDownloadEvent(event: DownloadReport): void {
    const { storeId: key, id, state } = event;
    this.options.logBrowserMode("log", "[browser-download] extension event received", { key, id, state });
    // A report that outlives its browser could end up in the next account's list.
    if (this.runtimes.get(key)) this.downloads.handleExtensionDownloadEvent(event);
  }

  /** When the account or the company changes: the addresses of downloads hold tokens. */
  forgetDownloads(): void {
    this.downloads.clear();
  }

  getActiveSessionId(key: string): string | null {
    return this.downloads.getActiveSessionId(key);
  }

  getDownloads(key: string): DownloadEntry[] {
    return this.downloads.getDownloads(key);
  }

  getDownloadDir(key: string): string | null {
    return this.runtimes.get(key)?.parts.downloadDir ?? null;
  }

  private isRunning(key: string, profileDir: string): boolean {
    const running = this.runtimes.get(key)?.parts;
    if (!running) return false;
    if (running.profile.profileDir !== profileDir) throw new Error("Store browser belongs to a different company");
    running.log("log", "[browser-lifecycle] duplicate native launch ignored", { hasExistingProcess: true });
    return true;
  }

  private launchWithRetry<Result>(
    logFields: { lifecycleId: string; runtimeKind: RuntimeTarget["kind"] },
    tryOnce: (attempt: LaunchAttempt) => Promise<Result>,
    onClosed: OnRuntimeClosed,
  ): Promise<Result> {
    const { options: surroundings, runtimes } = this;
    const log = logWith(surroundings.logBrowserMode, logFields);
    const attempt = (onClosed: OnRuntimeClosed) => tryOnce({ surroundings, runtimes, onClosed, log });
    return retryLaunchOnce(attempt, onClosed, { log, now: surroundings.now });
  }

  private async close(key: string): Promise<void> {
    const runtime = this.runtimes.get(key);
    if (runtime) return runtime.close();
    this.downloads.handleRuntimeGone(key);
    const message = "[browser-lifecycle] native close skipped because process is absent";
    this.options.logBrowserMode("log", message, { runtimeKind: targetFromStoreId(key).kind });
  }

  private async focus(key: string, logFields: object): Promise<void> {
    const pid = this.runtimes.get(key)?.parts.process.pid;
    if (!pid) return;
    const parts = { system: this.system, log: this.options.log };
    await focusNativeBrowserWindow(pid, logFields, parts);
  }
}
