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
  const { pages, usage } = manager;
  server.register({
    closeStore: (storeId) => manager.closeRuntime(targetFromStoreId(storeId), "extension_last_tab"),
    focusRuntime: (storeId) => manager.focusRuntime(storeId),
    pages: (storeId) => pages.listLivePages(storeId),
    pageContent: (page) => pages.readPageContent(page),
    activePage(page) {
      pages.setActivePage(page);
      void passkeys.authenticators.ensure(page);
    },
    nativeTabsSnapshot(snapshot) {
      pages.setNativeTabsSnapshot(snapshot);
      const pageId = snapshot.tabs.find(({ active }) => active)?.pageId;
      if (pageId) void passkeys.authenticators.ensure({ storeId: snapshot.storeId, pageId });
    },
    passkeyAuthenticatorPreparation: (request) => passkeys.prepare(request),
    passkeyPersistence: (request) => passkeys.persist(request),
    passkeyLoginCandidates: (request) => passkeys.resolveForLogin(request),
    downloadEvent: (report) => manager.native.loaded?.launcher.handleExtensionDownloadEvent(report),
    usageSummary: (report) => usage.forwardUsageSummary(report),
    messageSent: (report) => usage.forwardMessageSent(report),
    tabsShared: (report) => usage.forwardTabsShared(report),
    askKorvaneSubmitted: (report) => usage.forwardAskKorvaneSubmitted(report),
    translationStarted: (report) => usage.forwardTranslationStarted(report),
    channelConsoleEntered: (storeId, url) => usage.reportChannelConsoleEnteredIfMatched(storeId, url),
  });
  manager.onDidCloseRuntime((target) => {
    // A store takes its own state back, also when its launch fails.
    if (target.kind === "direct") server.clearState(runtimeStoreKey(target));
  });
}
