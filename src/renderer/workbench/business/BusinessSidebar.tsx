/*
 * Chooses which application to show and renders its selector and menus, or a notice where either
 * is lacking. The granted applications are normalized, `useSelectedApp` settles on one of them,
 * and a choice in the selector goes back into the same state. The workspace tabs are only read
 * here: they can move the selection, but choosing an application opens no tab.
 */
import { useEffect, useMemo, useState } from "react";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { sanitizeAppCode } from "../tabs/model/resolveTabGroup.ts";
import { activeTabOf } from "../tabs/model/WorkspaceTabsState.ts";
import { useWorkspaceTabsStore } from "../tabs/useWorkspaceTabsStore.ts";
import { BusinessAppSelect } from "./BusinessAppSelect.tsx";
import { BusinessEmptyState } from "./BusinessEmptyState.tsx";
import { BusinessMenuList } from "./BusinessMenuList.tsx";
import { type NormalizedBusinessApp, normalizeBusinessApps } from "./businessMenus.ts";

/** The company's applications, one at a time, with its menus. */
export function BusinessSidebar({ collapsed, isMac }: { collapsed: boolean; isMac: boolean }) {
  const granted = useAppState(({ access }) => access.context?.businessApps);
  // Normalized again only when the grant changes, not whenever a tab or the selection does.
  const apps = useMemo(() => normalizeBusinessApps(granted ?? []), [granted]);
  const [app, select] = useSelectedApp(apps);
  if (!app) return <BusinessEmptyState kind="apps" collapsed={collapsed} />;
  return (
    <>
      <BusinessAppSelect collapsed={collapsed} app={app} apps={apps} onChange={select} />
      {/* The key closes an open submenu. */}
      <BusinessMenuList key={`${app.code} ${collapsed}`} app={app} collapsed={collapsed} isMac={isMac} />
      {app.resourceTree.length === 0 && <BusinessEmptyState kind="menus" collapsed={collapsed} />}
    </>
  );
}

/** The user's choice, until a tab of another application comes to the front. */
function useSelectedApp(apps: NormalizedBusinessApp[]) {
  const activeTabId = useWorkspaceTabsStore((tabs) => tabs.activeTabId);
  const groupSource = useWorkspaceTabsStore((tabs) => tabs.groupsByKey[activeTabOf(tabs)?.groupKey ?? ""]?.source);
  const groupCode = groupSource?.kind === "business" ? groupSource.appCode : undefined;
  // The tab group is matched against the sanitized code, but the application's own code is what
  // gets selected.
  const codeOfTab = apps.find(({ code }) => sanitizeAppCode(code) === groupCode)?.code;
  const [selectedCode, select] = useState(codeOfTab);

  // The tab's id is a dependency so that a move between two tabs of one application counts too.
  // With a tab of A in front and B chosen by hand, going to another tab of A selects A again. A
  // tab that matches no application leaves the choice alone.
  useEffect(() => {
    if (activeTabId && codeOfTab) select(codeOfTab);
  }, [activeTabId, codeOfTab]);

  // A selected code that is no longer granted falls back to the first application. With an empty
  // list this is undefined, which the caller must handle.
  return [apps.find(({ code }) => code === selectedCode) ?? apps[0], select] as const;
}
