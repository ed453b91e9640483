/*
 * Supplies a whole `ShellSlots` object, with the signed-in members that the type leaves optional,
 * so that code which reads the slots can run alone. Only `getComposerDraftStore` is left out,
 * which reads as the composer's code not being loaded.
 */
import type { ShellSlots } from "./shellSlots.ts";

const Nothing = () => null;
const nothing = () => {};

/** Layers above the shell that show nothing and do nothing. A test replaces those that it looks at. */
export const quietSlots: ShellSlots = {
  Workbench: Nothing,
  NotificationsBootstrap: Nothing,
  FeedbackPanel: Nothing,
  PendingNavigationReplay: Nothing,
  BrowserNotices: Nothing,
  TrafficMonitorWindow: Nothing,
  UpdateUiRoot: Nothing,
  // Has to pass its children on: if it drew nothing like the others, all that is nested in it
  // would vanish too.
  ChatProviders: ({ children }) => children,
  chatQueryKeys: { all: ["chat"], sessionLists: ["chat", "sessions"] },
  openChat: nothing,
  openBiCardInCurrentChat: async () => false,
  shellNavigator: { isValidDeepLink: () => false, openEntry: nothing },
  openWorkspaceTarget: nothing,
  countRestoredTabs: async () => 0,
  flushTabs: async () => {},
  useAssistantPanelStore: {
    getState: () => ({
      selectedSessionId: null,
      resolvedNewSessionId: null,
      pendingAnalysisSessionKey: null,
      pendingInput: null,
      getAnalysisSessionId: () => null,
      markPendingAnalysisSession: nothing,
      resetForNewContext: nothing,
    }),
  },
  plugins: {
    usePluginInstallFlowStore: { getState: () => ({ flows: {}, markCompleted: nothing, reset: nothing }) },
    usePluginSyncStatusStore: { getState: () => ({ clear: nothing, reset: nothing }) },
    pluginQueryKeys: {
      // The five keys are equal, so a query cache would treat them as one entry. A test that tells
      // them apart needs its own.
      list: () => ["plugins"],
      health: () => ["plugins"],
      skills: () => ["plugins"],
      update: () => ["plugins"],
      userProfile: () => ["plugins"],
    },
    pluginHealthQuery: () => ({ queryKey: ["plugins"], queryFn: () => ({ healthy: false }) }),
    syncPluginUserProfile: async () => {},
  },
};
