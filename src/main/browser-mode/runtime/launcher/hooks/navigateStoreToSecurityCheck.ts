import { setTimeout as delay } from "node:timers/promises";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import { BOOTSTRAP_PAGE_URL, securityCheckUrl, withRuntimeQuery } from "../startUrls.ts";
import type { HookSurroundings } from "./HookSurroundings.ts";
import type { ObservedPage, PageHooks } from "./PageHooks.ts";

const BOOTSTRAP_ATTEMPTS = 100;
const PAUSE_MS = 50;

/** Leads a store's first page to the security check, once no request goes past us. */
export async function navigateStoreToSecurityCheck(
  browser: NativeCdpBrowser,
  hooks: Pick<PageHooks, "interceptRequests">,
  { runtimeKey, hosts, log }: HookSurroundings,
): Promise<void> {
  const startUrl = withRuntimeQuery(securityCheckUrl(hosts), runtimeKey, hosts);
  const { pageId } = await findBootstrapPage(browser);
  await hooks.interceptRequests(browser, pageId);
  try {
    await browser.navigate(pageId, startUrl);
    // Answered once the check is there. Until then the agent would find an empty tab.
    await browser.evaluate(pageId, "").catch(() => {});
  } catch (error) {
    // The person has entered an address meanwhile. The store's cookies come only after the check.
    if (errorMessage(error) === "net::ERR_ABORTED") return void (await browser.navigate(pageId, startUrl));
    if (browserModeErrorCode(error) !== "CDP_COMMAND_TIMEOUT") throw error;
    const pages = await browser.listPages().catch(() => []);
    const currentUrl = pages.find((listed) => listed.pageId === pageId)?.url;
    const details = { runtimeKey, pageId, startUrl, currentUrl };
    if (currentUrl && currentUrl !== BOOTSTRAP_PAGE_URL) {
      const message = "security-check navigation response timed out after the browser left its bootstrap page";
      return log("warn", `[native-cdp] ${message}`, details);
    }
    log("warn", "[native-cdp] retrying timed-out security-check navigation", details);
    await browser.navigate(pageId, startUrl);
  }
}

/** A browser may answer a moment before it has opened its window. */
async function findBootstrapPage(browser: NativeCdpBrowser): Promise<ObservedPage> {
  for (let attempt = 0; attempt < BOOTSTRAP_ATTEMPTS; attempt++) {
    const page = (await browser.listPages()).find(({ url }) => url === BOOTSTRAP_PAGE_URL);
    if (page) return page;
    await delay(PAUSE_MS);
  }
  throw new Error("native browser bootstrap page is unavailable");
}
