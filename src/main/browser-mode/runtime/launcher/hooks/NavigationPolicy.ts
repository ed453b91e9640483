import { parseUrl } from "#shared/parseUrl.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { InterceptedResponse } from "../../devtools/pages/handling/interceptors.ts";
import { fetchBlockedPage, isNavigationRefused } from "./browserServerCalls.ts";
import type { HookSurroundings } from "./HookSurroundings.ts";

/** Keeps a store's pages on the hosts that its company allows. A check that can't be completed lets the page through. */
export class NavigationPolicy {
  /** After a wake-up the cloud is often still out of reach, which must not take open pages from the person. */
  private readonly allowedHosts = new Set<string>();

  constructor(private readonly surroundings: HookSurroundings) {}

  /** Nothing for an address that the page may open. */
  async answerNavigation(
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
    const location = await this.refusalOf(url);
    return location ? { status: 302, headers: { location }, body: new Uint8Array() } : undefined;
  }

  /** A page comes without a request when the site's service worker has kept it, or another page has fetched it ahead. */
  async judgeShown(browser: NativeCdpBrowser, pageId: string, address: string): Promise<void> {
    const url = parseUrl(address);
    const refusal = url && !this.allowedHosts.has(url.host) && (await this.refusalOf(url));
    // A new tab's request is judged at the same time. Its yes holds, also when this answer only says that the cloud is out.
    if (!refusal || this.allowedHosts.has(url.host)) return;
    // It may have moved on, or be only on its way there. Who goes back from the blocked page mustn't meet it again.
    const isThere = `location.host === ${JSON.stringify(url.host)}`;
    await browser.evaluate(pageId, `if (${isThere}) location.replace(${JSON.stringify(refusal)})`);
  }

  /** The address of the page that says so. */
  private async refusalOf(url: URL): Promise<string | undefined> {
    const { hosts, runtimeKey, browserServerKey: key } = this.surroundings;
    const port = hosts.getBrowserServerPort();
    const ourHosts = [new URL(hosts.shellWeb.url).host, `127.0.0.1:${port}`, `localhost:${port}`];
    if (!port || !["http:", "https:"].includes(url.protocol) || ourHosts.includes(url.host)) return undefined;
    if (await isNavigationRefused({ port, key }, runtimeKey, url.href).catch(() => false))
      return `${this.blockPage}?${new URLSearchParams({ url: url.href })}`;
    this.allowedHosts.add(url.host);
    return undefined;
  }

  private get blockPage(): string {
    return new URL("/block", this.surroundings.hosts.shellWeb.url).href;
  }
}
