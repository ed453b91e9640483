import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord } from "../connection/cdpFields.ts";
import { closePageTarget } from "./closePageTarget.ts";
import { TargetDiscovery } from "./TargetDiscovery.ts";
import { isUserVisiblePage, PageTarget } from "./targetInfo.ts";

export type MonitoredPage = PageTarget;

type CallbackName = "onPageAvailable" | "onLastPageClosing" | "onLastBrowserWindowClosed";

export interface NativeRuntimeMonitorOptions {
  /** True for a page that is to be closed at once. */
  shouldSuppressStartupPage?(page: MonitoredPage): boolean;
  /** For a new page, and again as it is loaded anew or changes its address. It may be told twice, so it must be safe to repeat. */
  onPageAvailable?(page: MonitoredPage): unknown;
  onLastPageClosing?(): unknown;
  /** No page is left and every window that ever showed one is gone. */
  onLastBrowserWindowClosed?(): unknown;
  onCallbackError?(error: unknown, callbackName: CallbackName): void;
  /** The delay of each look at the windows. */
  closeGracePeriodMs?: number;
}

const DEFAULT_GRACE_PERIOD_MS = 500;

/** Tells the launcher when pages come and go, and when the user has closed the browser's last window. */
export class NativeRuntimeMonitor {
  private state: "created" | "no-page-yet" | "pages-open" | "last-page-gone" | "windows-gone" | "stopped" = "created";
  private readonly pageIds = new Set<string>();
  private readonly nativeWindowIds = new Set<number>();
  private readonly closingStartupPages = new Set<string>();
  private windowCloseCheckTimer: NodeJS.Timeout | undefined;
  private readonly discovery: TargetDiscovery;

  constructor(
    private readonly connection: CdpConnection,
    private readonly options: NativeRuntimeMonitorOptions = {},
  ) {
    this.discovery = new TargetDiscovery(connection, {
      onTarget: (description) => this.upsertTarget(description),
      onDestroyed: (targetId) => this.removePage(targetId),
    });
  }

  async start(): Promise<void> {
    if (this.state !== "created") return;
    this.state = "no-page-yet";
    await this.discovery.start();
  }

  stop(): void {
    this.state = "stopped";
    this.cancelWindowCheck();
    this.discovery.stop();
  }

  private upsertTarget(description: unknown): void {
    const page = readRecord(PageTarget, description);
    if (!page) return;
    if (this.options.shouldSuppressStartupPage?.(page)) void this.closeStartupPage(page.targetId);
    else if (isUserVisiblePage(page)) this.addPage(page);
    else this.removePage(page.targetId);
  }

  private addPage(page: MonitoredPage): void {
    this.pageIds.add(page.targetId);
    this.state = "pages-open";
    this.cancelWindowCheck();
    void this.rememberNativeWindow(page.targetId);
    void this.invokeCallback("onPageAvailable", () => this.options.onPageAvailable?.(page));
  }

  private removePage(targetId: string): void {
    this.pageIds.delete(targetId);
    if (this.state !== "pages-open" || this.pageIds.size > 0) return;
    this.state = "last-page-gone";
    void this.invokeCallback("onLastPageClosing", () => this.options.onLastPageClosing?.());
    this.scheduleNativeWindowCloseCheck();
  }

  private async closeStartupPage(targetId: string): Promise<void> {
    if (this.closingStartupPages.has(targetId)) return;
    this.closingStartupPages.add(targetId);
    try {
      // The user may have gone elsewhere in that tab since it was reported.
      const { targetInfo } = await this.connection.send("Target.getTargetInfo", { targetId });
      const page = readRecord(PageTarget, targetInfo);
      if (this.state === "stopped" || page?.targetId !== targetId) return;
      if (this.options.shouldSuppressStartupPage?.(page)) await closePageTarget(this.connection, targetId);
    } catch {
      // Gone already, or it stays open, which does no harm.
    } finally {
      this.closingStartupPages.delete(targetId);
    }
  }

  private async rememberNativeWindow(targetId: string): Promise<void> {
    // A page that closed meanwhile has no window to learn.
    const answer = await this.connection.send("Browser.getWindowForTarget", { targetId }).catch(() => undefined);
    if (typeof answer?.windowId === "number") this.nativeWindowIds.add(answer.windowId);
  }

  private scheduleNativeWindowCloseCheck(): void {
    if (this.state !== "last-page-gone" || this.windowCloseCheckTimer || this.nativeWindowIds.size === 0) return;
    const delayMs = this.options.closeGracePeriodMs ?? DEFAULT_GRACE_PERIOD_MS;
    this.windowCloseCheckTimer = setTimeout(() => this.checkNativeWindowsClosed(), delayMs).unref();
  }

  private cancelWindowCheck(): void {
    clearTimeout(this.windowCloseCheckTimer);
    this.windowCloseCheckTimer = undefined;
  }

  private async checkNativeWindowsClosed(): Promise<void> {
    this.windowCloseCheckTimer = undefined;
    const answers = await Promise.allSettled(
      [...this.nativeWindowIds].map((windowId) => this.connection.send("Browser.getWindowBounds", { windowId })),
    );
    if (answers.some(({ status }) => status === "fulfilled")) return this.scheduleNativeWindowCloseCheck();
    // A check is waiting only when a page came and went meanwhile, perhaps in a window that wasn't asked about.
    if (this.state !== "last-page-gone" || this.windowCloseCheckTimer) return;
    this.state = "windows-gone";
    void this.invokeCallback("onLastBrowserWindowClosed", () => this.options.onLastBrowserWindowClosed?.());
  }

  private async invokeCallback(name: CallbackName, callback: () => unknown): Promise<void> {
    try {
      await callback();
    } catch (error) {
      this.options.onCallbackError?.(error, name);
    }
  }
}
