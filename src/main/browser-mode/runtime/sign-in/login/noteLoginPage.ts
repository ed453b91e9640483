import { isLoginPage, matchTwoFaField } from "@korvane/protocol";
import type { ObservedPage } from "../../launcher/hooks/PageHooks.ts";
import type { OpenStore } from "../../stores/OpenStore.ts";
import asksForSecret from "./asksForSecret.page.ts?script";

/** Lets the store's cookies know whether a page of its browser is a login page. Without rules nobody can tell. */
export async function noteLoginPage(
  { rulePack, cookies }: OpenStore,
  { pageId, url }: ObservedPage,
  askPage: (script: string) => Promise<unknown>,
): Promise<void> {
  if (!rulePack) return;
  const isLogin = Boolean(isLoginPage(url, rulePack) ?? matchTwoFaField(url, rulePack));
  if (!cookies?.notePage(pageId, isLogin)) return;
  // The rules don't know every page that asks for a password or a code.
  if (await askPage(`(${asksForSecret})()`).catch(() => false)) cookies.notePage(pageId, true);
}
