import { errorName } from "#shared/errorName.ts";
import type { CdpSocket } from "../devtools/connection/CdpConnection.ts";
import { NativeCdpBrowser, type NativeCdpBrowserOptions } from "../devtools/NativeCdpBrowser.ts";
import type { DownloadObserver } from "../devtools/pages/handling/installDownloadObserver.ts";
import type { NativeRuntimeMonitor, NativeRuntimeMonitorOptions } from "../devtools/targets/NativeRuntimeMonitor.ts";
import { CdpUnavailableError } from "./CdpUnavailableError.ts";
import { failureFields, type RuntimeLog } from "./RuntimeLog.ts";

type ConnectionObserver = (browser: NativeCdpBrowser) => unknown;

export interface RuntimeConnectionParts {
  socket: CdpSocket;
  /** Aborts when the browser's process has ended. */
  gone: AbortSignal;
  browserOptions: NativeCdpBrowserOptions;
  pageHooks(browser: NativeCdpBrowser): NativeRuntimeMonitorOptions;
  downloadObserver: DownloadObserver;
  log: RuntimeLog;
  now(): number;
}

/** On a busy machine a browser takes long to start. */
const FIRST_ANSWER_TIMEOUT_MS = 40_000;
const BROWSER_GONE = "the browser has exited";

/** The one DevTools connection to a browser, which lasts as long as that, and the page monitor on it. */
export class RuntimeConnection {
  /** Before it has answered, only `getBrowser` is of use. */
  readonly browser: NativeCdpBrowser;
  private answer: Promise<void> | undefined;
  private hasAnswered = false;
  private monitor: NativeRuntimeMonitor | undefined;
  private monitorStart: Promise<void> | undefined;
  private wantsMonitor = false;
  private readonly observers: ConnectionObserver[] = [];

  constructor(private readonly parts: RuntimeConnectionParts) {
    this.browser = NativeCdpBrowser.over(parts.socket, parts.browserOptions);
    this.browser.onDisconnected(() => this.stopMonitor());
  }

  /** Waits for a browser that is still starting. */
  async getBrowser(): Promise<NativeCdpBrowser> {
    if (this.browser.isDisconnected()) throw new CdpUnavailableError(BROWSER_GONE);
    if (!this.hasAnswered) {
      this.answer ??= this.awaitFirstAnswer().finally(() => {
        this.answer = undefined;
      });
      await this.answer;
    }
    return this.browser;
  }

  /** It gets the browser as soon as that answers, and again after each wake-up. */
  observe(observer: ConnectionObserver): void {
    this.observers.push(observer);
    if (this.hasAnswered) void this.notify(observer);
  }

  /** Never fails. */
  startMonitor(): Promise<void> {
    this.wantsMonitor = true;
    this.monitorStart ??= this.initializeMonitor();
    return this.monitorStart;
  }

  stopMonitor(): void {
    this.wantsMonitor = false;
    this.dropMonitor();
  }

  /** After the computer's sleep: all pages are reported again. Never fails. */
  async wake(): Promise<void> {
    if (this.browser.isDisconnected()) return;
    this.stopMonitor();
    if (this.hasAnswered) for (const observer of this.observers) void this.notify(observer);
    await this.startMonitor();
  }

  /** The browser quits, if it still runs. */
  disconnect(): void {
    this.browser.close();
  }

  private async initializeMonitor(isRetry = false): Promise<void> {
    const { log, now, gone, pageHooks } = this.parts;
    const startedAt = now();
    let monitor: NativeRuntimeMonitor | undefined;
    try {
      const browser = await this.getBrowser();
      if (!this.wantsMonitor || this.monitor) return;
      monitor = this.monitor = browser.createNativeRuntimeMonitor(pageHooks(browser));
      await monitor.start();
      log("log", "[browser-lifecycle] native runtime monitor started", { durationMs: now() - startedAt });
    } catch (error) {
      // Stopped or replaced meanwhile, or lost with its browser.
      if (monitor !== this.monitor) return;
      this.dropMonitor();
      if (gone.aborted || !this.wantsMonitor) return;
      const details = { durationMs: now() - startedAt, ...failureFields(error) };
      log("warn", "[browser-lifecycle] native runtime monitor initialization failed", details);
      // A browser that doesn't answer has had its time.
      if (isRetry || error instanceof CdpUnavailableError) return;
      this.monitorStart = this.initializeMonitor(true);
      await this.monitorStart;
    }
  }

  private dropMonitor(): void {
    this.monitor?.stop();
    this.monitor = undefined;
    this.monitorStart = undefined;
  }

  private async awaitFirstAnswer(): Promise<void> {
    const { browser } = this;
    const { gone, log, now } = this.parts;
    const startedAt = now();
    try {
      await browser.untilStarted(FIRST_ANSWER_TIMEOUT_MS);
      await this.observeDownloads();
      if (browser.isDisconnected()) throw new Error(BROWSER_GONE);
    } catch (error) {
      if (browser.isDisconnected() || gone.aborted) throw new CdpUnavailableError(BROWSER_GONE);
      const details = { durationMs: now() - startedAt, ...failureFields(error) };
      log("warn", "[browser-lifecycle] native CDP connection failed", details);
      throw new CdpUnavailableError(error);
    }
    log("log", "[browser-lifecycle] native CDP connection ready", { durationMs: now() - startedAt });
    this.hasAnswered = true;
    for (const observer of this.observers) void this.notify(observer);
  }

  private async observeDownloads(): Promise<void> {
    await this.browser.installDownloadObserver(this.parts.downloadObserver).catch((error) => {
      this.parts.log("warn", "[browser-download] failed to observe downloads", { errorName: errorName(error) });
    });
  }

  private async notify(observer: ConnectionObserver): Promise<void> {
    try {
      await observer(this.browser);
    } catch (error) {
      this.parts.log("warn", "[native-cdp] connection observer failed", failureFields(error));
    }
  }
}
