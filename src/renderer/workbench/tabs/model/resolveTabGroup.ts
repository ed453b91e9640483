import {
  activeTabOf,
  type TabGroupSource,
  type WorkspaceOrigin,
  type WorkspaceTabsState,
} from "./WorkspaceTabsState.ts";

export interface TabGroupResolution {
  groupKey: string;
  source: TabGroupSource;
  /** Why the origin alone didn't tell the group. */
  diagnostic?: "workspace_origin_app_code_missing" | "workspace_origin_active_group_missing";
}

const AI_GROUP: TabGroupResolution = { groupKey: "ai", source: { kind: "ai" } };

/** An origin that names no group, like the chat, joins the group of the tab that the user is looking at. */
export function resolveTabGroup(origin: WorkspaceOrigin, state: WorkspaceTabsState): TabGroupResolution {
  if (origin.type === "ai") return origin.entry === "chat" ? activeGroup(state) : AI_GROUP;
  if (origin.type === "file") return origin.openedBy === "chat" ? activeGroup(state) : AI_GROUP;
  const appCode = sanitizeAppCode(origin.appCode);
  if (!appCode) return { diagnostic: "workspace_origin_app_code_missing", ...activeGroup(state) };
  const business = origin.type === "business" ? origin : undefined;
  const fallbackName = business?.fallbackName.trim() || appCode;
  return {
    groupKey: `business:${appCode}`,
    source: { kind: "business", appCode, fallbackName, fallbackIcon: business?.fallbackIcon ?? null },
  };
}

/** The trimmed code, or null when it can't be an application's. */
export function sanitizeAppCode(appCode: string | null | undefined): string | null {
  return /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/.exec(appCode?.trim() ?? "")?.[0] ?? null;
}

function activeGroup(state: WorkspaceTabsState): TabGroupResolution {
  const tab = activeTabOf(state);
  const group = tab && state.groupsByKey[tab.groupKey];
  if (!group) return { ...AI_GROUP, diagnostic: "workspace_origin_active_group_missing" };
  return { groupKey: group.key, source: group.source };
}
