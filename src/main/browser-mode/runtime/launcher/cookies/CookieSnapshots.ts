import { LogRateLimiter } from "#shared/logging/LogRateLimiter.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";
import { type Cookie, filterCookiesForDomain } from "./cookieDomain.ts";

export interface CookieSnapshotsParts {
  domain: string;
  /** All that the browser has. */
  readCookies(): Promise<Cookie[]>;
  /** Whether the browser has been asked to close, or has lost its last page. */
  isEnding(): boolean;
  /** With its last window a browser drops the cookies that end with it, such as most sign-ins. */
  isLastPageGone(): boolean;
  onSnapshot(cookies: Cookie[]): void;
  log: RuntimeLog;
}

const INTERVAL_MS = 2000;

/** Copies a running store's cookies again and again, since a browser that crashes forgets its latest ones. */
export class CookieSnapshots {
  private readonly timer = setInterval(() => this.captureUnlessBusy(), INTERVAL_MS).unref();
  private readonly failureLog = new LogRateLimiter();
  private isStopped = false;
  private runningCaptures = 0;
  private lastCount = 0;

  constructor(private readonly parts: CookieSnapshotsParts) {}

  /** Never fails; the last snapshot then stays the last. */
  async capture(): Promise<void> {
    if (this.isStopped) return;
    this.runningCaptures++;
    try {
      this.accept(await this.parts.readCookies());
    } catch (error) {
      const allowed = !this.isStopped && !this.parts.isEnding() && this.failureLog.shouldLog("capture");
      const details = { ...summarizeError(error), ...allowed };
      if (allowed) this.parts.log("warn", "[native-cdp] failed to capture cookies before close", details);
    } finally {
      this.runningCaptures--;
    }
  }

  /** For occasions that come in bursts, such as the changes of a page. */
  captureUnlessBusy(): void {
    if (this.runningCaptures === 0) void this.capture();
  }

  /** Also drops the captures that are under way. */
  stop(): void {
    this.isStopped = true;
    clearInterval(this.timer);
  }

  private accept(jar: Cookie[]): void {
    const { domain, isEnding, isLastPageGone, onSnapshot, log } = this.parts;
    // A browser that is shutting down reports an empty jar.
    if (this.isStopped || isLastPageGone() || (jar.length === 0 && isEnding())) return;
    const snapshot = filterCookiesForDomain(jar, domain);
    const cookieCount = snapshot.length;
    if (cookieCount > 0 && cookieCount !== this.lastCount) {
      log("log", "[native-cdp] cookie snapshot captured", { cookieCount });
    }
    this.lastCount = cookieCount;
    this.failureLog.reset("capture");
    onSnapshot(snapshot);
  }
}
