import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import { forwardShellApiRequest } from "./browserServerCalls.ts";
import { ForbiddenPages } from "./ForbiddenPages.ts";
import { type HookSurroundings, logHookFailure } from "./HookSurroundings.ts";
import { NavigationPolicy } from "./NavigationPolicy.ts";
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
  private interception: Promise<void> | undefined;
  private readonly sidePanel: SidePanelOpener | undefined;
  private readonly policy: NavigationPolicy;
  /** The direct browser may go anywhere. */
  private readonly forbiddenPages: ForbiddenPages | undefined;

  constructor(private readonly parts: PageHooksParts) {
    this.policy = new NavigationPolicy(parts);
    if (parts.hasExtension) this.sidePanel = new SidePanelOpener(parts);
    if (parts.runtimeKey !== DIRECT_RUNTIME_KEY) this.forbiddenPages = new ForbiddenPages(parts, parts.closeRuntime);
  }

  setObserver(observer: PageObserver): void {
    this.observer = observer;
  }

  async handlePage(browser: NativeCdpBrowser, page: ObservedPage): Promise<void> {
    const { pageId, url } = page;
    if (this.forbiddenPages?.includes(url)) return this.forbiddenPages.leave(browser, pageId, url);
    if (this.forbiddenPages) {
      void this.interceptRequests(browser, pageId);
      this.policy
        .judgeShown(browser, pageId, url)
        .catch((error) => logHookFailure(this.parts, "judge what the page shows", pageId, error));
    }
    browser
      .setPageIdentity(pageId)
      .catch((error) => logHookFailure(this.parts, "set extension page identity", pageId, error));
    void this.sidePanel?.offerPage(browser, pageId);
    await this.observer?.(page);
  }

  /** Resolves when nothing that the browser's pages ask for goes past us. After a failure the next call tries again. */
  async interceptRequests(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    this.interception ??= this.beginIntercepting(browser).catch((error) => {
      this.interception = undefined;
      logHookFailure(this.parts, "intercept the pages' requests", pageId, error);
    });
    await this.interception;
  }

  private async beginIntercepting(browser: NativeCdpBrowser): Promise<void> {
    const { hosts, runtimeKey, browserServerKey: key, log } = this.parts;
    const port = hosts.getBrowserServerPort();
    if (!port) throw new Error("The browser server is unavailable");
    await browser.interceptRequests({
      onShellApiCall: (request) => forwardShellApiRequest(request, { port, key }, runtimeKey),
      onNavigation: ({ url }, pageId) => this.policy.answerNavigation(browser, pageId, url),
    });
    log("log", "[native-cdp] intercepting requests", { runtimeKey, browserServerPort: port });
  }
}
