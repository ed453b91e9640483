import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import { securityCheckUrl } from "../startUrls.ts";
import { forwardShellApiRequest } from "./browserServerCalls.ts";
import { ForbiddenPages } from "./ForbiddenPages.ts";
import { type HookSurroundings, logHookFailure } from "./HookSurroundings.ts";
import { NavigationPolicy } from "./NavigationPolicy.ts";
import { PageInterceptors } from "./PageInterceptors.ts";
import { SidePanelOpener } from "./SidePanelOpener.ts";

export interface ObservedPage {
  pageId: string;
  url: string;
}

export type PageObserver = (page: ObservedPage) => unknown;

export interface PageHooksParts extends HookSurroundings {
  hasExtension: boolean;
  closeRuntime(): Promise<void>;
}

/** What is done to each page of one browser. A page is reported again and again, also after every wake-up. */
export class PageHooks {
  private observer: PageObserver | undefined;
  private readonly apiProxies: PageInterceptors;
  private readonly sidePanel: SidePanelOpener | undefined;
  /** The direct browser may go anywhere. */
  private readonly store: { policy: NavigationPolicy; forbiddenPages: ForbiddenPages } | undefined;

  constructor(private readonly parts: PageHooksParts) {
    this.apiProxies = new PageInterceptors(
      (browser, pageId) => this.installApiProxy(browser, pageId),
      (pageId, error) => logHookFailure(parts, "install security-check runtime API proxy", pageId, error),
    );
    if (parts.hasExtension) this.sidePanel = new SidePanelOpener(parts);
    if (parts.runtimeKey === DIRECT_RUNTIME_KEY) return;
    this.store = { policy: new NavigationPolicy(parts), forbiddenPages: new ForbiddenPages(parts, parts.closeRuntime) };
  }

  setObserver(observer: PageObserver): void {
    this.observer = observer;
  }

  async handlePage(browser: NativeCdpBrowser, page: ObservedPage): Promise<void> {
    const { pageId, url } = page;
    if (this.store?.forbiddenPages.includes(url)) return this.store.forbiddenPages.leave(browser, pageId, url);
    void this.store?.policy.enforce(browser, pageId, url);
    if (url.startsWith(securityCheckUrl(this.parts.hosts))) void this.ensureApiProxy(browser, pageId);
    browser
      .setPageIdentity(pageId)
      .catch((error) => logHookFailure(this.parts, "set extension page identity", pageId, error));
    void this.sidePanel?.offerPage(browser, pageId, url);
    await this.observer?.(page);
  }

  /** Resolves when the interceptors stand that the security check needs from its first request on. */
  async prepareSecurityCheck(browser: NativeCdpBrowser, { pageId, url }: ObservedPage): Promise<void> {
    await Promise.all([this.ensureApiProxy(browser, pageId), this.store?.policy.enforce(browser, pageId, url)]);
  }

  /** Resolves when the interceptor stands that every address in this blank page has to pass. */
  async policePage(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    await this.store?.policy.enforce(browser, pageId, "about:blank");
  }

  forgetPage(pageId: string): void {
    for (const hook of [this.apiProxies, this.store?.policy]) hook?.forgetPage(pageId);
  }

  private async ensureApiProxy(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    const { hosts, runtimeKey, log } = this.parts;
    if (hosts.getBrowserServerPort()) return this.apiProxies.ensure(browser, pageId);
    const message = "[native-cdp] skipped security-check runtime API proxy because BrowserServer is unavailable";
    log("warn", message, { runtimeKey, pageId });
  }

  private async installApiProxy(browser: NativeCdpBrowser, pageId: string) {
    const { hosts, runtimeKey, browserServerKey: key, log } = this.parts;
    const browserServerPort = Number(hosts.getBrowserServerPort());
    const dispose = await browser.installRequestInterceptor(pageId, (request) =>
      forwardShellApiRequest(request, { port: browserServerPort, key }, runtimeKey),
    );
    log("log", "[native-cdp] installed security-check runtime API proxy", { runtimeKey, pageId, browserServerPort });
    return dispose;
  }
}
