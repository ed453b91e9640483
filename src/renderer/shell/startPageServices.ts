import { flushSync } from "react-dom";
import { changeLanguage } from "../i18n/i18n.ts";
import { initRendererErrorReporting } from "../telemetry/initRendererErrorReporting.ts";
import { configureTelemetrySinks } from "../telemetry/trackTelemetryEvent.ts";
import { trackBrowserUsageSummaries } from "./analytics/trackBrowserUsageSummaries.ts";
import { freezeOpenDrafts, saveOpenDrafts } from "./drafts/openDrafts.ts";
import { startDraftLifecycleCoordinator } from "./drafts/startDraftLifecycleCoordinator.ts";
import { hasBridge } from "./hasBridge.ts";
import { resolveUiLanguage } from "./language/languagePreference.ts";
import { pageSettings } from "./pageSettings.ts";
import { shellSlots } from "./slots/shellSlots.ts";
import { stopAll } from "./stopAll.ts";

/** What runs in every window for as long as its page lives, outside the tree: no screen's failure can stop it. */
export function startPageServices(): void {
  if (hasBridge()) answerDraftRequests();
  initRendererErrorReporting(pageSettings());
  if (!hasBridge()) return;
  configureTelemetrySinks({ sink: ({ name, properties }) => window.telemetry.track(name, properties) });
  // The link that started the application comes when the page has loaded, which can be before anything is drawn.
  window.desktopAPI.onDeepLink(openDeepLink);
  trackBrowserUsageSummaries();
  // The browser may call itself English on a Chinese system. Without an answer, its word stands.
  resolveUiLanguage("follow-system").then(changeLanguage, () => {});
}

/** Until the composer's code is loaded there are no drafts, and the answer comes at once. */
function answerDraftRequests(): void {
  const drafts = () => shellSlots().getComposerDraftStore?.();
  startDraftLifecycleCoordinator({
    ...window.chatComposerDraftLifecycleAPI,
    // Everything is locked on screen before another key can reach it.
    freeze: () => stopAll(flushSync(() => drafts()?.freeze()) ?? (() => {}), freezeOpenDrafts()),
    // This is the tabs' last chance, too: after a switch the main process drops what comes for the company before.
    flush: async () => {
      await Promise.all([drafts()?.flushAll(), shellSlots().flushTabs(), saveOpenDrafts()]);
    },
  });
}

function openDeepLink(url: string): void {
  const { shellNavigator } = shellSlots();
  if (shellNavigator.isValidDeepLink(url)) shellNavigator.openEntry({ source: "deeplink", url });
}
