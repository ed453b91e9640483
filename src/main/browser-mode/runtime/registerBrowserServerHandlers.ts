import { runtimeStoreKey, targetFromStoreId } from "@korvane/protocol";
import type { BrowserServer } from "../network/server/BrowserServer.ts";
import type { BrowserModeManager } from "./BrowserModeManager.ts";
import type { ManagedPasskeys } from "./sign-in/passkeys/ManagedPasskeys.ts";

/** Answers the extension's side panel and its passkey requests, and takes its reports. */
export function registerBrowserServerHandlers(
  server: BrowserServer,
  manager: BrowserModeManager,
  passkeys: ManagedPasskeys,
): void {
  server.registerCloseStore((storeId) => manager.closeRuntime(targetFromStoreId(storeId), "extension_last_tab"));
  server.registerFocusRuntime((storeId) => manager.focusRuntime(storeId));
  server.registerPages((storeId) => manager.pages.listLivePages(storeId));
  server.registerPageContent((page) => manager.pages.readPageContent(page));
  server.registerDownloadEvent((report) => manager.native.loaded?.launcher.handleExtensionDownloadEvent(report));
  server.registerPasskeyAuthenticatorPreparation((request) => passkeys.prepare(request));
  server.registerPasskeyPersistence((request) => passkeys.persist(request));
  server.registerPasskeyLoginCandidates((request) => passkeys.resolveForLogin(request));

  const { pages, usage } = manager;
  server.registerActivePage((page) => {
    pages.setActivePage(page);
    void passkeys.authenticators.ensure(page);
  });
  server.registerNativeTabsSnapshot((snapshot) => {
    pages.setNativeTabsSnapshot(snapshot);
    const pageId = snapshot.tabs.find(({ active }) => active)?.pageId;
    if (pageId) void passkeys.authenticators.ensure({ storeId: snapshot.storeId, pageId });
  });
  server.registerUsageSummary((report) => usage.forwardUsageSummary(report));
  server.registerMessageSent((report) => usage.forwardMessageSent(report));
  server.registerTabsShared((report) => usage.forwardTabsShared(report));
  server.registerAskKorvaneSubmitted((report) => usage.forwardAskKorvaneSubmitted(report));
  server.registerTranslationStarted((report) => usage.forwardTranslationStarted(report));
  server.registerChannelConsoleEntered((storeId, url) => usage.reportChannelConsoleEnteredIfMatched(storeId, url));
  manager.onDidCloseRuntime((target) => {
    // A store takes its own state back, also when its launch fails.
    if (target.kind === "direct") server.clearState(runtimeStoreKey(target));
  });
}
