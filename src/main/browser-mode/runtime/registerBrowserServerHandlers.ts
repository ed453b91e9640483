import { isLoginPage, runtimeStoreKey, targetFromStoreId } from "@korvane/protocol";
import type { BrowserServer } from "../network/server/BrowserServer.ts";
import type { BrowserModeManager } from "./BrowserModeManager.ts";
import type { ManagedPasskeys } from "./sign-in/passkeys/ManagedPasskeys.ts";
import type { OpenStore } from "./stores/OpenStore.ts";

/** Answers the extension's side panel and its passkey requests, and takes its reports. */
export function registerBrowserServerHandlers(
  server: BrowserServer,
  manager: BrowserModeManager,
  passkeys: ManagedPasskeys,
): void {
  const { pages, usage } = manager;
  const noteSignIn = (storeId: string) => manager.stores.loaded?.get(storeId)?.cookies?.noteSignIn();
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
      const store = manager.stores.loaded?.get(snapshot.storeId);
      for (const { tabId, url } of snapshot.tabs) {
        if (store && !isLoginPageOf(store, url)) store.cookies?.noteOtherPage(tabId);
      }
      const pageId = snapshot.tabs.find(({ active }) => active)?.pageId;
      if (pageId) void passkeys.authenticators.ensure({ storeId: snapshot.storeId, pageId });
    },
    passkeyAuthenticatorPreparation: (request) => passkeys.prepare(request),
    passkeyPersistence: (request) => passkeys.persist(request),
    passkeyLoginCandidates(request) {
      noteSignIn(request.storeId);
      return passkeys.resolveForLogin(request);
    },
    downloadEvent: (report) => manager.native.loaded?.launcher.handleExtensionDownloadEvent(report),
    usageSummary: (report) => usage.forwardUsageSummary(report),
    messageSent: (report) => usage.forwardMessageSent(report),
    tabsShared: (report) => usage.forwardTabsShared(report),
    askKorvaneSubmitted: (report) => usage.forwardAskKorvaneSubmitted(report),
    translationStarted: (report) => usage.forwardTranslationStarted(report),
    pageUsed({ storeId, isPassword, tabId, url }) {
      const store = manager.stores.loaded?.get(storeId);
      if (isPassword) noteSignIn(storeId);
      else if (store && isLoginPageOf(store, url)) store.cookies?.noteUseOfLogin(tabId);
    },
    channelConsoleEntered: (storeId, url) => usage.reportChannelConsoleEnteredIfMatched(storeId, url),
  });
  manager.onDidCloseRuntime((target) => {
    // A store takes its own state back, also when its launch fails.
    if (target.kind === "direct") server.clearState(runtimeStoreKey(target));
  });
}

/** Without rules for its marketplace, only a typed password tells of a sign-in: the store's own address may be any page. */
const isLoginPageOf = ({ rulePack }: OpenStore, url: string) => Boolean(rulePack && isLoginPage(url, rulePack));
