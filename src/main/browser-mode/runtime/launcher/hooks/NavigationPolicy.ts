import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { InterceptedResponse } from "../../devtools/pages/handling/interceptors.ts";
import { fetchBlockedPage, isNavigationRefused } from "./browserServerCalls.ts";
import type { HookSurroundings } from "./HookSurroundings.ts";

/** Keeps a store's pages on the hosts that its company allows. A check that can't be completed lets the page through. */
export class NavigationPolicy {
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
    const blockPage = new URL("/block", hosts.shellWeb.url).href;
    if (port && url.origin + url.pathname === blockPage) {
      if (!url.searchParams.has("close")) return fetchBlockedPage({ port, key }, url.searchParams.get("url") ?? "");
      // Its tab has nowhere to go back to. First the answer, which a closed page would no longer take.
      setImmediate(() => void browser.closePage(pageId).catch(() => {}));
      return { status: 204, headers: {}, body: new Uint8Array() };
    }
    if (!(await this.isRefused(url))) return undefined;
    const location = `${blockPage}?${new URLSearchParams({ url: address })}`;
    return { status: 302, headers: { location }, body: new Uint8Array() };
  }

  private async isRefused(url: URL): Promise<boolean> {
    const { hosts, runtimeKey, browserServerKey: key } = this.surroundings;
    const port = hosts.getBrowserServerPort();
    const ourHosts = [new URL(hosts.shellWeb.url).host, `127.0.0.1:${port}`, `localhost:${port}`];
    if (!port || !["http:", "https:"].includes(url.protocol) || ourHosts.includes(url.host)) return false;
    return isNavigationRefused({ port, key }, runtimeKey, url.href).catch(() => false);
  }
}
