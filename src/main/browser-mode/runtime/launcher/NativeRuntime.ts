/*
 * Follows one browser process to its end, and ties together its CDP connection, page hooks and
 * cookie snapshots. Monitor callbacks report pages and windows and set the flags from which an
 * ending is judged. A caller's request, a closed last window and a lost connection all meet in
 * `close()`, which asks over CDP first and kills the process only when that takes too long. The
 * last clean-up and `onClosed` hang on the process's exit and not on `close()`, so a crash takes
 * the same path.
 */
import { isPriceTrackerWelcomeUrl, type RuntimeTarget } from "@korvane/protocol";
import { errorName } from "#shared/errorName.ts";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { isCdpConnectionClosed } from "../devtools/connection/CdpError.ts";
import type { NativeCdpBrowser, NativeCdpBrowserOptions } from "../devtools/NativeCdpBrowser.ts";
import type { DownloadObserver } from "../devtools/pages/handling/installDownloadObserver.ts";
import type { NativeRuntimeMonitorOptions } from "../devtools/targets/NativeRuntimeMonitor.ts";
import { CookieSnapshots } from "./cookies/CookieSnapshots.ts";
import type { Cookie } from "./cookies/cookieDomain.ts";
import type { HookSurroundings } from "./hooks/HookSurroundings.ts";
import { PageHooks, type PageObserver } from "./hooks/PageHooks.ts";
import type { KernelProcess } from "./processes/KernelProcess.ts";
import { forceKillNativeProcess, killNativeProcess } from "./processes/killNativeProcess.ts";
import type { ProfileProcesses } from "./processes/ProfileProcesses.ts";
import type { SystemProcesses } from "./processes/SystemProcesses.ts";
import { RuntimeConnection } from "./RuntimeConnection.ts";

/**
 * No cause means anything else, such as a crash or a close that we asked for.
 */
export type NativeCloseCause = "last_window_closed";
export type OnRuntimeClosed = (closeCause?: NativeCloseCause) => void;

export interface NativeRuntimeParts extends HookSurroundings {
  kind: RuntimeTarget["kind"];
  process: KernelProcess;
  profile: ProfileProcesses;
  downloadDir: string;
  hasExtension: boolean;
  system: SystemProcesses;
  browserOptions: NativeCdpBrowserOptions;
  downloadObserver: DownloadObserver;
  /** Called once, when the process has ended for whatever reason. */
  onClosed: OnRuntimeClosed;
  now(): number;
}

const STARTUP_PAGE_SUPPRESSION_MS = 30_000;
/**
 * A close spends up to 1000 ms on the last snapshot, 2500 on waiting for the exit and, after the
 * kill, 500 more: 4 seconds plus the time that the kill itself takes. The command's 750 ms run
 * alongside and don't lengthen it.
 */
const LAST_SNAPSHOT_MS = 1000;
const CLOSE_COMMAND_MS = 750;
const GRACEFUL_EXIT_MS = 2500;
const FINAL_EXIT_MS = 500;
const UNSTEERED_EXIT_MS = 5000;

/** One browser, from the moment its process runs until that has ended. */
export class NativeRuntime {
  readonly connection: RuntimeConnection;
  readonly hooks: PageHooks;
  private readonly spawnedAt: number;
  private cookieSnapshots: CookieSnapshots | undefined;
  /**
   * Never reset, unlike `closing`, so the answer still holds after the process has ended.
   */
  private wasAskedToClose = false;
  /**
   * Set only while a close is under way. Further calls join it, and after a failed one a new call
   * tries again.
   */
  private closing: Promise<void> | undefined;
  private closeCause: NativeCloseCause | undefined;
  /**
   * Goes back to false when another page becomes available, so by itself it doesn't prove that the
   * browser is ending.
   */
  private isLastPageGone = false;

  constructor(readonly parts: NativeRuntimeParts) {
    const { process } = parts;
    const pageHooks = (browser: NativeCdpBrowser) => this.pageHooks(browser);
    this.spawnedAt = parts.now();
    this.hooks = new PageHooks({ ...parts, closeRuntime: () => this.close() });
    this.connection = new RuntimeConnection({ ...parts, socket: process.devTools, gone: process.gone, pageHooks });
    this.connection.browser.onDisconnected(() => void this.endUnsteered());
    // An abort signal fires once at most, which keeps `onClosed` to a single call.
    process.gone.addEventListener("abort", () => this.handleExit());
  }

  async observePages(observer: PageObserver): Promise<void> {
    const { runtimeKey, log } = this.parts;
    // Set before the pages are listed, so that one which opens in between isn't missed. The
    // observer may therefore hear of a page twice.
    this.hooks.setObserver(observer);
    try {
      const pages = await (await this.connection.getBrowser()).listPages();
      // A call that rejects ends in the same warning as a failed listing and doesn't reach the
      // caller.
      await Promise.all(pages.map(({ pageId, url }) => observer({ pageId, url })));
    } catch (error) {
      const details = { runtimeKey, ...summarizeError(error) };
      log("warn", "[native-cdp] failed to enumerate pages for runtime observer", details);
    }
  }

  startCookieSnapshots(domain: string, onSnapshot: (cookies: Cookie[]) => void): void {
    this.cookieSnapshots = new CookieSnapshots({
      domain,
      onSnapshot,
      // Asks for the browser at each read, so the first capture can be requested before the
      // browser answers.
      readCookies: async () => (await this.connection.getBrowser()).getCookies(),
      // Functions and not values, because both flags change while the snapshots go on.
      isEnding: () => this.wasAskedToClose || this.isLastPageGone,
      isLastPageGone: () => this.isLastPageGone,
      log: this.parts.log,
    });
    void this.cookieSnapshots.capture();
  }

  stopCookieSnapshots(): void {
    this.cookieSnapshots?.stop();
  }

  /** By us or by the person, as opposed to a crash. */
  wasClosedOnPurpose(): boolean {
    // A last page that has gone doesn't count yet; it needs the monitor's word or an exit with
    // code 0 to become a cause.
    return this.wasAskedToClose || this.closeCause !== undefined;
  }

  /** Asks the browser to quit, then makes it. Fails when the process outlives that. */
  close(): Promise<void> {
    if (this.closing) this.parts.log("log", "[browser-lifecycle] duplicate native close joined existing operation");
    // Set before `endProcess` starts, as the snapshot taken there may ask whether the browser is
    // ending.
    this.wasAskedToClose = true;
    this.closing ??= this.endProcess().finally(() => {
      this.closing = undefined;
    });
    return this.closing;
  }

  /** Synchronous, for the moment in which our own process ends. */
  forceKill(): void {
    this.parts.process.closeCrashGuard();
    forceKillNativeProcess(this.parts);
  }

  private pageHooks(browser: NativeCdpBrowser): NativeRuntimeMonitorOptions {
    const { kind, log, now } = this.parts;
    return {
      // For a store browser spawned at 100_000, the welcome page is suppressed up to 129_999 and
      // let through from 130_000 on.
      shouldSuppressStartupPage: ({ url }) =>
        kind === "store" && now() < this.spawnedAt + STARTUP_PAGE_SUPPRESSION_MS && isPriceTrackerWelcomeUrl(url),
      onPageAvailable: ({ targetId: pageId, url }) => {
        this.isLastPageGone = false;
        this.cookieSnapshots?.captureUnlessBusy();
        // The agent may come when a dialog is already open, of which the browser would tell it nothing.
        browser.dialogs.watch(pageId).catch(() => {});
        return this.hooks.handlePage(browser, { pageId, url });
      },
      onLastPageClosing: () => {
        this.isLastPageGone = true;
      },
      onLastBrowserWindowClosed: () => {
        // Recorded before `close()`, since `handleExit` passes on the cause that is set when the
        // process ends.
        this.closeCause = "last_window_closed";
        log("log", "[native-cdp] final native browser window closed; closing runtime", { closeCause: this.closeCause });
        return this.close();
      },
      onCallbackError: (error, callback) => {
        // To be expected when the browser ends during a callback; `endUnsteered` deals with the
        // lost connection.
        if (isCdpConnectionClosed(error)) return;
        log("warn", "[native-cdp] runtime monitor callback failed", { callback, errorName: errorName(error) });
      },
    };
  }

  private async endProcess(): Promise<void> {
    const { process, log, now } = this.parts;
    const startedAt = now();
    const hasCdpConnection = !this.connection.browser.isDisconnected();
    log("log", "[browser-lifecycle] native close requested", { hasCdpConnection });
    try {
      // The person may be closing its window just now, of which the monitor tells.
      await raceWithTimeout(async () => this.cookieSnapshots?.capture(), LAST_SNAPSHOT_MS);
      this.connection.stopMonitor();
      this.stopCookieSnapshots();
      // Not awaited: the exit is what counts, and a browser that is quitting may never answer. The
      // wait for the exit starts right away.
      void this.requestClose();
      const forcedTermination = !(await process.waitForExit(GRACEFUL_EXIT_MS));
      if (forcedTermination) await this.escalate();
      const details = { durationMs: now() - startedAt, forcedTermination, ...process.exitStatus() };
      log("log", "[browser-lifecycle] native close completed", details);
    } catch (error) {
      const details = { durationMs: now() - startedAt, errorName: errorName(error) };
      log("error", "[browser-lifecycle] native close failed", details);
      throw error;
    } finally {
      // `handleExit` takes these two steps as well, so both must bear being repeated.
      this.connection.disconnect();
      process.closeCrashGuard();
    }
  }

  /** A browser that was only just started is asked as soon as it listens, which spares it the signals. */
  private async requestClose(): Promise<void> {
    const { log, now } = this.parts;
    const browser = await raceWithTimeout(() => this.connection.getBrowser(), GRACEFUL_EXIT_MS);
    // With nothing to ask, the wait in `endProcess` simply runs out and leads to the kill.
    if (!browser) return;
    const startedAt = now();
    // A failure becomes a word for the log and not a rejection, since nobody awaits this method.
    // `Object()` lets `code` be read even if null was thrown.
    const commandOutcome = await browser.requestClose(CLOSE_COMMAND_MS).then(
      () => "completed",
      (error) => (Object(error).code === "CDP_COMMAND_TIMEOUT" ? "timed_out" : "failed"),
    );
    const commandCompleted = commandOutcome === "completed";
    const details = { durationMs: now() - startedAt, commandCompleted, commandOutcome };
    log(commandCompleted ? "log" : "warn", "[browser-lifecycle] CDP close command result", details);
  }

  /** Most have lost the connection because they are ending. One that stays would let its pages go anywhere. */
  private async endUnsteered(): Promise<void> {
    const { process, log } = this.parts;
    // During a close the loss is expected. Otherwise the process has 5000 ms to end by itself.
    if (this.closing || (await process.waitForExit(UNSTEERED_EXIT_MS))) return;
    log("warn", "[native-cdp] CDP connection lost; closing the browser");
    // `endProcess` has already logged the failure.
    await this.close().catch(() => {});
  }

  private async escalate(): Promise<void> {
    const { process, log } = this.parts;
    const gracefulWaitMs = GRACEFUL_EXIT_MS;
    log("warn", "[browser-lifecycle] graceful close timed out; escalating process termination", { gracefulWaitMs });
    await killNativeProcess(this.parts);
    // An exit 300 ms after the kill still counts as a success; without one after 500 ms, `close()`
    // rejects.
    if (await process.waitForExit(FINAL_EXIT_MS)) return;
    log("error", "[browser-lifecycle] native process did not exit after termination", { forcedTermination: true });
    throw new Error("Native browser process did not exit");
  }

  private handleExit(): void {
    const { process, log, onClosed } = this.parts;
    const status = process.exitStatus();
    // A close of ours is still pending when its process ends, which tells it from an exit that
    // came by itself.
    const expected = Boolean(this.closing);
    log(status.exitCode ? "warn" : "log", "[browser-lifecycle] native process exited", { ...status, expected });
    log("log", "[browser-lifecycle] native runtime exit cleanup started", { expected });
    // On a desktop the browser ends by itself with its last window, sooner than the monitor can be sure of that.
    if (this.isLastPageGone && !expected && status.exitCode === 0) this.closeCause = "last_window_closed";
    this.stopCookieSnapshots();
    this.connection.disconnect();
    process.closeCrashGuard();
    // Comes last, so that the snapshots are stopped and the connection is dropped before the
    // caller acts on it.
    onClosed(this.closeCause);
  }
}
