import { parseUrl } from "#shared/parseUrl.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { InterceptedResponse } from "../../devtools/pages/interceptors.ts";
import { fetchBlockedPage, isNavigationRefused } from "./browserServerCalls.ts";
import { type HookSurroundings, logHookFailure } from "./HookSurroundings.ts";
import { PageInterceptors } from "./PageInterceptors.ts";

/** Keeps a store's pages on the hosts that its company allows. A check that can't be completed lets the page through. */
export class NavigationPolicy {
  private readonly interceptors: PageInterceptors;
  /**
   * By page, the origins that were let through or are being judged. Each wake-up reports every page again, when the
   * cloud is often still out of reach, and judging them anew would take open pages from the person.
   */
  private readonly judgedOrigins = new Map<string, Set<string>>();

  constructor(private readonly surroundings: HookSurroundings) {
    this.interceptors = new PageInterceptors(
      (browser, pageId) =>
        browser.installTopLevelNavigationInterceptor(pageId, ({ url }) => this.answerNavigation(browser, pageId, url)),
      (pageId, error) => logHookFailure(surroundings, "install top-level navigation policy", pageId, error),
    );
  }

  /** For every report of a page. Never fails. */
  async enforce(browser: NativeCdpBrowser, pageId: string, url: string): Promise<void> {
    this.judgedOrigins.set(pageId, this.judgedOrigins.get(pageId) ?? new Set());
    await this.interceptors.ensure(browser, pageId);
    await this.judgeShownAddress(browser, pageId, url).catch((error) =>
      logHookFailure(this.surroundings, "apply the navigation policy to an open page", pageId, error),
    );
  }

  forgetPage(pageId: string): void {
    this.interceptors.forgetPage(pageId);
    this.judgedOrigins.delete(pageId);
  }

  private async answerNavigation(
    browser: NativeCdpBrowser,
    pageId: string,
    address: string,
  ): Promise<InterceptedResponse | undefined> {
    const url = new URL(address);
    const { hosts, browserServerKey: key } = this.surroundings;
    const port = hosts.getBrowserServerPort();
    if (port && url.origin + url.pathname === this.blockPage) {
      if (!url.searchParams.has("close")) return fetchBlockedPage({ port, key }, url.searchParams.get("url") ?? "");
      // Its tab has nowhere to go back to. First the answer, which a closed page would no longer take.
      setImmediate(() => void browser.closePage(pageId).catch(() => {}));
      return { status: 204, headers: {}, body: new Uint8Array() };
    }
    if (await this.isRefused(url)) {
      return { status: 302, headers: { location: this.blockPageFor(address) }, body: new Uint8Array() };
    }
    this.judgedOrigins.get(pageId)?.add(url.origin);
    return undefined;
  }

  /** A new tab loads before its interceptor stands, and so does whatever was opened while nobody was connected. */
  private async judgeShownAddress(browser: NativeCdpBrowser, pageId: string, address: string): Promise<void> {
    const url = parseUrl(address);
    const judged = this.judgedOrigins.get(pageId);
    if (!url || !judged || judged.has(url.origin)) return;
    judged.add(url.origin);
    if (!(await this.isRefused(url))) return;
    judged.delete(url.origin);
    // The page may have moved on, or be only on its way there: then its interceptor answers, or it is reported again.
    const shown = await browser.getCommittedUrl(pageId).catch(() => address);
    if (parseUrl(shown)?.origin === url.origin) await browser.navigate(pageId, `${this.blockPageFor(shown)}&loaded`);
  }

  private async isRefused(url: URL): Promise<boolean> {
    const { hosts, runtimeKey, browserServerKey: key } = this.surroundings;
    const port = hosts.getBrowserServerPort();
    const ourHosts = [new URL(hosts.shellWeb.url).host, `127.0.0.1:${port}`, `localhost:${port}`];
    if (!port || !["http:", "https:"].includes(url.protocol) || ourHosts.includes(url.host)) return false;
    return isNavigationRefused({ port, key }, runtimeKey, url.href).catch(() => false);
  }

  private get blockPage(): string {
    return new URL("/block", this.surroundings.hosts.shellWeb.url).href;
  }

  private blockPageFor(url: string): string {
    return `${this.blockPage}?${new URLSearchParams({ url })}`;
  }
}
