import { targetFromStoreId } from "@korvane/protocol";
import type { BrowserServer } from "../network/server/BrowserServer.ts";
import type { BrowserModeManager } from "./BrowserModeManager.ts";

/** Answers the extension's side panel. Its other reports and passkey requests have no handlers yet, and get 503. */
export function registerBrowserServerHandlers(server: BrowserServer, manager: BrowserModeManager): void {
  server.registerCloseStore((storeId) => manager.closeRuntime(targetFromStoreId(storeId), "extension_last_tab"));
  server.registerFocusRuntime((storeId) => manager.focusRuntime(storeId));
  server.registerPages((storeId) => manager.pages.listLivePages(storeId));
  server.registerPageContent((page) => manager.pages.readPageContent(page));
  server.registerDownloadEvent((report) => manager.native.loaded?.launcher.handleExtensionDownloadEvent(report));
}
