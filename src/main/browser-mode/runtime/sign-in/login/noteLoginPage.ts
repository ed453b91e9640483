import { isLoginPage, matchTwoFaField } from "@korvane/protocol";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { ObservedPage } from "../../launcher/hooks/PageHooks.ts";
import type { OpenStore } from "../../stores/OpenStore.ts";
import asksForSecret from "./asksForSecret.page.ts?script";

type Browser = Pick<NativeCdpBrowser, "evaluateQuietly" | "findEntry"> | null | undefined;

/** How the browser calls it when a person or the agent goes somewhere, rather than a page. */
const BY_HAND: unknown[] = ["typed", "address_bar", "auto_bookmark"];

/** Lets the store's cookies know whether a page of its browser is a login page. Without rules nobody can tell. */
export async function noteLoginPage(
  { rulePack, cookies }: OpenStore,
  { pageId, url }: ObservedPage,
  getBrowser: () => Promise<Browser>,
): Promise<void> {
  if (!rulePack) return;
  const isLogin = Boolean(isLoginPage(url, rulePack) ?? matchTwoFaField(url, rulePack));
  if (!cookies?.notePage(pageId, isLogin)) return;
  const wasLetThrough = async (browser: Browser) =>
    // Who leaves for a page that everybody may see wasn't.
    !BY_HAND.includes((await browser?.findEntry(pageId))?.transitionType) &&
    // The rules don't know every page that asks for a code, and none that asks for a new password.
    !(await browser?.evaluateQuietly(pageId, `(${asksForSecret})()`));
  const isLetThrough = await getBrowser()
    .then(wasLetThrough)
    .catch(() => true);
  if (!isLetThrough) cookies.notePage(pageId, true);
}
