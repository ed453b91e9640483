import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { isCdpTargetGoneError } from "../../devtools/connection/CdpError.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import { withRuntimeQuery } from "../startUrls.ts";
import { isExtensionManagementUrl, isPasswordManagerUrl } from "./builtInPages.ts";
import { type HookSurroundings, logHookFailure } from "./HookSurroundings.ts";

const BLOCKED_QUERY = new URLSearchParams({ reason: "password-manager", url: "chrome://password-manager/" });
const PASSWORD_MANAGER_BLOCKED_PAGE = `${KORVANE_BROWSER_EXTENSION_ORIGIN}/blocked.html?${BLOCKED_QUERY}`;
const PLUGIN_MANAGER_PAGE = `${KORVANE_BROWSER_EXTENSION_ORIGIN}/plugin-manager.html`;

/** Leads a store's pages away from the browser's own password manager and extension management. */
export class ForbiddenPages {
  private readonly leavingPages = new Set<string>();

  constructor(
    private readonly surroundings: HookSurroundings,
    private readonly closeRuntime: () => Promise<void>,
  ) {}

  includes(url: string): boolean {
    return isPasswordManagerUrl(url) || isExtensionManagementUrl(url);
  }

  async leave(browser: NativeCdpBrowser, pageId: string, url: string): Promise<void> {
    if (this.leavingPages.has(pageId)) return;
    this.leavingPages.add(pageId);
    try {
      if (isPasswordManagerUrl(url)) await this.blockPasswordManager(browser, pageId);
      else await this.redirectExtensionManagement(browser, pageId);
    } finally {
      this.leavingPages.delete(pageId);
    }
  }

  /** Rather no store than one that shows its passwords. */
  private async blockPasswordManager(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    try {
      await browser.navigate(pageId, PASSWORD_MANAGER_BLOCKED_PAGE).catch(() => browser.closePage(pageId));
    } catch (error) {
      // The person has closed the tab or the browser.
      if (isCdpTargetGoneError(error)) return;
      logHookFailure(this.surroundings, "block password manager page", pageId, error);
      await this.closeRuntime();
    }
  }

  private async redirectExtensionManagement(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    const { runtimeKey, hosts } = this.surroundings;
    await browser
      .navigate(pageId, withRuntimeQuery(PLUGIN_MANAGER_PAGE, runtimeKey, hosts))
      .catch((error) => logHookFailure(this.surroundings, "redirect extension management page", pageId, error));
  }
}
