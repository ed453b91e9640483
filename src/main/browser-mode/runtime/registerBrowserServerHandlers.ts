import { type LivePage, type PageContent, type RuntimePage, targetFromStoreId } from "@korvane/protocol";
import type { BrowserServer } from "../network/server/BrowserServer.ts";
import { BrowserToolError } from "./agent-tools/BrowserToolError.ts";
import type { BrowserModeManager } from "./BrowserModeManager.ts";

const MAX_PAGE_TEXT_LENGTH = 5000;

/** Answers the extension's side panel. Its other reports and passkey requests have no handlers yet, and get 503. */
export function registerBrowserServerHandlers(server: BrowserServer, manager: BrowserModeManager): void {
  server.registerCloseStore((storeId) => manager.closeRuntime(targetFromStoreId(storeId), "extension_last_tab"));
  server.registerFocusRuntime((storeId) => {
    const launcher = manager.native.loaded?.launcher;
    return targetFromStoreId(storeId).kind === "direct" ? launcher?.focusDirect() : launcher?.focusStore(storeId);
  });
  server.registerPages((storeId) => listLivePages(manager, storeId));
  server.registerPageContent((page) => readPageContent(manager, page));
  server.registerDownloadEvent((report) => manager.native.loaded?.launcher.handleExtensionDownloadEvent(report));
}

async function listLivePages(manager: BrowserModeManager, storeId: string): Promise<LivePage[]> {
  const browser = await manager.getCdpBrowser(targetFromStoreId(storeId));
  const pages = (await browser?.listPages(manager.activePageRegistry.get(storeId))) ?? [];
  return pages.map(({ pageId, title, url, active }) => ({ pageId, favicon: null, title, url, active }));
}

async function readPageContent(manager: BrowserModeManager, { storeId, pageId }: RuntimePage): Promise<PageContent> {
  const browser = await manager.getCdpBrowser(targetFromStoreId(storeId));
  if (!browser) throw new BrowserToolError("PAGE_NOT_FOUND", `runtime for ${storeId} not found`);
  const page = (await browser.listPages()).find((listed) => listed.pageId === pageId);
  if (!page) throw new BrowserToolError("PAGE_NOT_FOUND", `pageId ${pageId} not found`);
  return { pageId, url: page.url, title: page.title, text: await browser.getText(pageId, MAX_PAGE_TEXT_LENGTH) };
}
