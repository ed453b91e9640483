/*
 * Gives each kind of tab its title, its icon, its least width if it has one, and the key by which
 * an open tab is found again. Kinds that mirror a place in the sidebar are built by
 * `navigationPage`; the others mostly read their title and key from the payload. Keys are asked
 * for with or without a payload, so each function copes with a missing one, whereas a title that
 * reads the payload needs it.
 */
import { toTitleCase } from "#shared/toTitleCase.ts";
import { translate } from "../../i18n/i18n.ts";
import { getPluginDisplayName } from "../../shell/plugins/getPluginDisplayName.ts";
import type { FileIconKey } from "./fileIconKey.ts";
import {
  actionApprovalPageKey,
  actionResultsPageKey,
  type PagePayloads,
  type WorkspacePageKind,
} from "./pagePayloads.ts";
import { type NavigationKey, type TextKey, workspaceNavigationRegistry } from "./workspaceNavigationRegistry.ts";

/** Icons go by name here, so that their drawings load with the workbench and not before the first screen. */
export type PageIconKey =
  NavigationKey | FileIconKey | "schedule" | "operation" | "plan" | "board" | "forbidden" | "help";

export interface WorkspacePageDefinition<Payload> {
  /** In the language of the moment. */
  title(payload: Payload): string;
  /**
   * Set by `titledBy`, for titles that come from a translation key. Titles that are fixed text or
   * come from the payload have none.
   */
  titleKey?: TextKey;
  icon: PageIconKey;
  /** Two openings of a kind with the same key show the same tab. */
  resourceKey(payload?: Payload): string;
  /** In pixels. A narrower workspace scrolls sideways. */
  minWidth?: number;
}

export const DEFAULT_BOARD_NAME = "Dashboard";

/** What a tab of each kind is called and known by. What it shows comes from `registerWorkspacePages`. */
export const workspacePageRegistry: { [Kind in WorkspacePageKind]: WorkspacePageDefinition<PagePayloads[Kind]> } = {
  settings: navigationPage("settings"),
  inbox: navigationPage("inbox"),
  analysis: { ...navigationPage("analysis"), ...titledBy("analysisHome"), minWidth: 560 },
  skills: navigationPage("skills"),
  appstore: navigationPage("appstore"),
  "appstore-detail": {
    // A name of nothing but spaces trims to an empty string, and `||` then moves on to the code.
    // With `??` the tab would have a blank title.
    title: ({ appName, appCode }) => appName?.trim() || appCode,
    icon: "appstore",
    resourceKey: (payload) => `appstore-detail:${payload?.appCode ?? ""}`,
    minWidth: 240,
  },
  plugins: navigationPage("appstore"),
  "skill-detail": {
    title: ({ skillName }) => toTitleCase(skillName),
    icon: "skills",
    // The source is part of the key, so skills of one name from two sources get separate tabs:
    // "skill-detail:hub:pdf" with the source hub, "skill-detail:pdf" without any.
    resourceKey: (payload) =>
      `skill-detail:${payload?.skillSource ? `${payload.skillSource}:` : ""}${payload?.skillName ?? ""}`,
  },
  "plugin-detail": {
    title: ({ pluginId }) => getPluginDisplayName(pluginId),
    icon: "plugins",
    resourceKey: (payload) => `plugin-detail:${payload?.pluginId ?? ""}`,
    minWidth: 240,
  },
  browser: navigationPage("browser"),
  "workhub/product-management": navigationPage("workhub/product-management"),
  "workhub/finance-management": navigationPage("workhub/finance-management"),
  "error/403": { title: () => "Access forbidden", icon: "forbidden", resourceKey: () => "error/403" },
  "error/404": { title: () => "Page not found", icon: "help", resourceKey: () => "error/404" },
  "file-preview": {
    title: () => "File Preview",
    icon: "file-fallback",
    // The path alone counts. Opening a file by link or with another initial stat leads to the same
    // tab.
    resourceKey: (payload) => `file:${payload?.path ?? ""}`,
  },
  "tool-panel": {
    title: ({ sessionTitle }) => (sessionTitle ? `Replay · ${sessionTitle}` : "Replay"),
    icon: "operation",
    // The tool call to focus is left out, so asking for another one in the same session leads to
    // the same tab.
    resourceKey: (payload) => `tool-panel:${payload?.sessionId ?? ""}`,
  },
  "action-approval": {
    title: ({ title }) => title,
    icon: "operation",
    resourceKey: (payload) => actionApprovalPageKey(payload ?? {}),
  },
  "action-results": {
    ...titledBy("operationResults"),
    icon: "operation",
    // `actionResultsPageKey` destructures its argument and would throw without a payload, so the
    // bare kind stands in.
    resourceKey: (payload) => (payload ? actionResultsPageKey(payload) : "action-results"),
  },
  plan: { title: ({ title }) => title, icon: "plan", resourceKey: (payload) => `plan:${payload?.sessionId ?? ""}` },
  schedule: { ...titledBy("scheduledTasks"), icon: "schedule", resourceKey: () => "schedule" },
  "analysis-board": {
    // The same fallback as in `workspacePageProps`, so the tab and its page agree on the name.
    title: ({ name }) => name || DEFAULT_BOARD_NAME,
    icon: "board",
    resourceKey: (payload) => `analysis-board:${payload?.nodeId ?? ""}`,
  },
  erp: {
    title: ({ name }) => name,
    icon: "browser",
    // The routing path goes before the URL: two tabs with the same path share a key even if their
    // URLs differ. The URL counts only where the path is null or undefined.
    resourceKey: (payload) => `erp:${payload?.businessAccess?.routingPath ?? payload?.url ?? ""}`,
  },
};

/** A stored tab may be of a kind that this version lacks. */
export function isPageKind(kind: string | null): kind is WorkspacePageKind {
  // `in` would also find inherited names such as "toString"; `Object.hasOwn` accepts only the
  // kinds listed above.
  return kind !== null && Object.hasOwn(workspacePageRegistry, kind);
}

/**
 * The key ignores the payload, so settings opened at another section still has the key "settings".
 */
function navigationPage(key: NavigationKey) {
  return { ...titledBy(workspaceNavigationRegistry[key].labelKey), icon: key, resourceKey: () => key };
}

/**
 * Returns the title and its key as a pair. Spread after `navigationPage`, as for analysis, it
 * replaces both, so the two cannot drift apart.
 */
function titledBy(titleKey: TextKey) {
  return { title: () => translate(titleKey), titleKey };
}
