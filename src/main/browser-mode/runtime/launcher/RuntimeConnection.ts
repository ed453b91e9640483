import { setTimeout as delay } from "node:timers/promises";
import { errorName } from "#shared/errorName.ts";
import { NativeCdpBrowser, type NativeCdpBrowserOptions } from "../devtools/NativeCdpBrowser.ts";
import type { DownloadObserver } from "../devtools/pages/installDownloadObserver.ts";
import type { NativeRuntimeMonitor, NativeRuntimeMonitorOptions } from "../devtools/targets/NativeRuntimeMonitor.ts";
import { CdpUnavailableError, waitForNativeCdpEndpoint } from "./cdpEndpoint.ts";
import { failureFields, type RuntimeLog } from "./RuntimeLog.ts";

type ConnectionObserver = (browser: NativeCdpBrowser) => unknown;

export interface RuntimeConnectionParts {
  profileDir: string;
  /** Aborts when the browser's process has ended. */
  gone: AbortSignal;
  browserOptions: NativeCdpBrowserOptions;
  pageHooks(browser: NativeCdpBrowser): NativeRuntimeMonitorOptions;
  downloadObserver: DownloadObserver;
  log: RuntimeLog;
  now(): number;
}

/** A browser that ends drops the connection first; by this time its exit has been seen. */
const RECONNECT_DELAY_MS = 2000;
/** The endpoint opens before the browser has finished starting, which on a busy machine outlasts a command. */
const FIRST_ANSWER_TIMEOUT_MS = 20_000;

/** The one DevTools connection to a running browser, and the page monitor on it. Both come back when they are lost. */
export class RuntimeConnection {
  private browser: NativeCdpBrowser | undefined;
  private connecting: Promise<NativeCdpBrowser> | undefined;
  private monitor: NativeRuntimeMonitor | undefined;
  private monitorStart: Promise<void> | undefined;
  private wantsMonitor = false;
  private readonly observers: ConnectionObserver[] = [];

  constructor(private readonly parts: RuntimeConnectionParts) {}

  /** The connection that there is or that is being made; starts none. */
  current(): NativeCdpBrowser | Promise<NativeCdpBrowser> | undefined {
    return this.browser ?? this.connecting;
  }

  async getBrowser(): Promise<NativeCdpBrowser> {
    if (this.browser) return this.browser;
    this.connecting ??= this.connect().finally(() => {
      this.connecting = undefined;
    });
    return this.connecting;
  }

  /** It gets the connection that there is, and every later one. */
  observe(observer: ConnectionObserver): void {
    this.observers.push(observer);
    if (this.browser) void this.notify(observer, this.browser);
  }

  /** Never fails. Without a connection now, the monitor starts with the next one. */
  startMonitor(): Promise<void> {
    this.wantsMonitor = true;
    this.monitorStart ??= this.initializeMonitor();
    return this.monitorStart;
  }

  stopMonitor(): void {
    this.wantsMonitor = false;
    this.dropMonitor();
  }

  /** Lets go of the browser; `getBrowser` would connect anew. */
  disconnect(): void {
    const { browser } = this;
    this.stopMonitor();
    this.browser = undefined;
    browser?.close();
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
      // Stopped or replaced meanwhile, or lost with its connection, which brings a new one.
      if (monitor !== this.monitor) return;
      this.dropMonitor();
      if (gone.aborted || !this.wantsMonitor) return;
      const details = { durationMs: now() - startedAt, ...failureFields(error) };
      log("warn", "[browser-lifecycle] native runtime monitor initialization failed", details);
      // An endpoint that isn't there has had its tries.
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

  private async connect(): Promise<NativeCdpBrowser> {
    const { profileDir, gone, browserOptions, log, now } = this.parts;
    const startedAt = now();
    let browser: NativeCdpBrowser | undefined;
    try {
      browser = await NativeCdpBrowser.connect(await waitForNativeCdpEndpoint(profileDir, gone), browserOptions);
      await browser.connection.send("Browser.getVersion", {}, undefined, { timeoutMs: FIRST_ANSWER_TIMEOUT_MS });
      await this.observeDownloads(browser);
      if (gone.aborted || browser.isDisconnected()) throw new CdpUnavailableError("the browser hung up");
    } catch (error) {
      browser?.close();
      if (gone.aborted) throw new CdpUnavailableError(gone.reason);
      const details = { durationMs: now() - startedAt, ...failureFields(error) };
      log("warn", "[browser-lifecycle] native CDP connection failed", details);
      throw error;
    }
    log("log", "[browser-lifecycle] native CDP connection ready", { durationMs: now() - startedAt });
    this.adopt(browser);
    return browser;
  }

  private async observeDownloads(browser: NativeCdpBrowser): Promise<void> {
    await browser.installDownloadObserver(this.parts.downloadObserver).catch((error) => {
      this.parts.log("warn", "[browser-download] failed to observe downloads", { errorName: errorName(error) });
    });
  }

  private adopt(browser: NativeCdpBrowser): void {
    this.browser = browser;
    browser.onDisconnected(() => {
      if (this.browser === browser) void this.recoverFromLoss();
    });
    for (const observer of this.observers) void this.notify(observer, browser);
    if (this.wantsMonitor) void this.startMonitor();
  }

  private async notify(observer: ConnectionObserver, browser: NativeCdpBrowser): Promise<void> {
    try {
      await observer(browser);
    } catch (error) {
      this.parts.log("warn", "[native-cdp] connection observer failed", failureFields(error));
    }
  }

  private async recoverFromLoss(): Promise<void> {
    this.browser = undefined;
    this.dropMonitor();
    await delay(RECONNECT_DELAY_MS, undefined, { ref: false });
    if (!this.wantsMonitor) return;
    this.parts.log("warn", "[native-cdp] CDP connection lost; will reconnect on next use");
    await this.startMonitor();
  }
}
