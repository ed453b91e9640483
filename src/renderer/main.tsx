/*
 * Puts the window together and draws it. The slots and the page registry are filled first, so that
 * they are there before the services start and before React renders. Pages are handed over as
 * functions that import their module when called, which keeps their code out of the first load.
 * The signed-in window and the calls that follow changes start only where `hasBridge()` holds. All
 * of it runs once for each load of the page, and nothing here is ever stopped again.
 */
import "./ui-kit/styles/app.css";
import { lazy } from "react";
import { createRoot } from "react-dom/client";
import { openBiCardInCurrentChat } from "./chat/openers/openBiCardInCurrentChat.ts";
import { openChat } from "./chat/openers/openChat.ts";
import { chatQueryKeys } from "./chat/runtime/queries/chatQueryKeys.ts";
import { rereadAfterChatTurns } from "./chat/runtime/queries/rereadAfterChatTurns.ts";
import { LocalizedKit } from "./i18n/LocalizedKit.tsx";
import { loadSignedInWindow } from "./loadSignedInWindow.ts";
import { followBoardChanges } from "./pages/analysis/service/followBoardChanges.ts";
import { pluginSlots } from "./pages/plugins/service/pluginSlots.ts";
import { followSkillChanges } from "./pages/skills/model/followSkillChanges.ts";
import { AppRoot } from "./shell/AppRoot.tsx";
import { hasBridge } from "./shell/hasBridge.ts";
import { fillShellSlots } from "./shell/slots/shellSlots.ts";
import { startPageServices } from "./shell/startPageServices.ts";
import { useAssistantPanelStore } from "./workbench/assistant/useAssistantPanelStore.ts";
import { PendingNavigationReplay } from "./workbench/links/PendingNavigationReplay.ts";
import { isValidDeepLink } from "./workbench/links/resolveDeepLink.ts";
import { shellNavigator } from "./workbench/links/shellNavigator.ts";
import { registerWorkspacePages } from "./workbench/registry/registerWorkspacePages.ts";
import { startWorkspaceTabs } from "./workbench/tabs/startWorkspaceTabs.ts";

// Whatever the starting and sign-in screens don't need is loaded when it is first shown.
fillShellSlots({
  ...startWorkspaceTabs(),
  chatQueryKeys,
  TrafficMonitorWindow: lazy(async () => ({
    default: (await import("./pages/traffic-monitor/TrafficMonitorWindow.tsx")).TrafficMonitorWindow,
  })),
  UpdateUiRoot: lazy(async () => ({ default: (await import("./update/UpdateUiRoot.tsx")).UpdateUiRoot })),
  useAssistantPanelStore,
  openChat,
  openBiCardInCurrentChat,
  PendingNavigationReplay,
  plugins: pluginSlots,
  // Not lazy: the link that started the application comes as soon as the page has loaded.
  shellNavigator: { isValidDeepLink, openEntry: shellNavigator.openEntry },
});
/**
 * Both workhub entries below share this loader, so a page of its own for one of them needs a
 * loader of its own too.
 */
const workhubPage = async () => (await import("./pages/workhub/WorkhubPlaceholderPage.tsx")).WorkhubPlaceholderPage;
/**
 * Serves `appstore` and `plugins` alike: a change of page here reaches both.
 */
const appStoreListPage = async () => (await import("./pages/appstore/list/AppStoreListPage.tsx")).AppStoreListPage;
// Registering fetches nothing; the `import()` runs when the function is called, and a later call
// gets the module that is already loaded. Keep each path a literal inside its `import()`, since
// the bundler finds the parts to split off by it.
registerWorkspacePages({
  browser: async () => (await import("./pages/browser/BrowserPage.tsx")).BrowserPage,
  // Comes from the very module that `loadSignedInWindow` fetches, so once that has loaded, the
  // home page needs no fetch of its own.
  home: async () => (await import("./signedInWindow.ts")).HomePage,
  analysis: async () => (await import("./pages/analysis/home/AnalysisPage.tsx")).AnalysisPage,
  "analysis-board": async () => (await import("./pages/analysis/board/AnalysisBoardPage.tsx")).AnalysisBoardPage,
  erp: async () => (await import("./pages/appstore/erp/ErpPage.tsx")).ErpPage,
  inbox: async () => (await import("./pages/inbox/InboxPage.tsx")).InboxPage,
  "action-approval": async () => (await import("./tools/tabs/ActionApprovalTabHost.tsx")).ActionApprovalTabHost,
  "action-results": async () => (await import("./tools/tabs/ActionResultsTabHost.tsx")).ActionResultsTabHost,
  plan: async () => (await import("./tools/plan/PlanTabHost.tsx")).PlanTabHost,
  "tool-panel": async () => (await import("./tools/panel/ToolPanelHost.tsx")).ToolPanelHost,
  schedule: async () => (await import("./pages/schedule/ScheduledTasksPage.tsx")).ScheduledTasksPage,
  skills: async () => (await import("./pages/skills/library/SkillsPage.tsx")).SkillsPage,
  "skill-detail": async () => (await import("./pages/skills/detail/SkillDetailPage.tsx")).SkillDetailPage,
  "plugin-detail": async () => (await import("./pages/plugins/detail/PluginDetailPage.tsx")).PluginDetailPage,
  settings: async () => (await import("./pages/settings/SettingsPage.tsx")).SettingsPage,
  appstore: appStoreListPage,
  plugins: appStoreListPage,
  "appstore-detail": async () => (await import("./pages/appstore/detail/AppDetailPage.tsx")).AppDetailPage,
  "workhub/product-management": workhubPage,
  "workhub/finance-management": workhubPage,
  "file-preview": async () => (await import("./pages/file-preview/FilePreviewPage.tsx")).FilePreviewPage,
  "error/403": async () => (await import("./workbench/workspace/errorPages.tsx")).AccessForbiddenPage,
  "error/404": async () => (await import("./workbench/workspace/errorPages.tsx")).PageNotFoundPage,
});
// Stands outside the check below, so it also runs where `hasBridge()` is false.
startPageServices();
// Ahead of the first render on purpose: where somebody was signed in at the last start, the fetch
// begins here and runs while the starting screen is drawn.
if (hasBridge()) {
  loadSignedInWindow();
  followSkillChanges();
  followBoardChanges();
  rereadAfterChatTurns("schedule", "tasks");
}

/**
 * The page's HTML must have an element with this id. Without it nothing is drawn and no error is
 * raised, though everything started above goes on running.
 */
const container = document.getElementById("app");
// An error boundary logs what it catches by itself, with more to say than React has.
if (container)
  createRoot(container, { onCaughtError: () => {} }).render(
    <LocalizedKit>
      <AppRoot />
    </LocalizedKit>,
  );
