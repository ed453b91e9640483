import { memo, Suspense } from "react";
import type { WorkspacePageKind } from "../registry/pagePayloads.ts";
import { workspacePageProps } from "../registry/workspacePageProps.ts";
import { isPageKind, workspacePageRegistry } from "../registry/workspacePageRegistry.ts";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { tabButtonId, tabPanelId } from "../tabs/tabElementIds.ts";
import {
  useActiveTabId,
  useActiveTabKind,
  useWorkspaceTabsStore,
  workspaceTabs,
} from "../tabs/useWorkspaceTabsStore.ts";
import { RegisteredPage } from "./RegisteredPage.tsx";
import { WorkspaceTabErrorBoundary } from "./WorkspaceTabErrorBoundary.tsx";

interface PanelProps {
  tab: WorkspaceTab;
  isActive: boolean;
}

/** The pages of the mounted tabs, one on top of the other. */
export function WorkspaceTabPanels({ hidden }: { hidden: boolean }) {
  const tabsById = useWorkspaceTabsStore((tabs) => tabs.tabsById);
  const activeTabId = useActiveTabId();
  const activeKind = useActiveTabKind();
  // Never by their place in the strip, not even tabs of the same age: an embedded page that is moved loads again.
  const tabs = Object.values(tabsById)
    .filter(({ mounted }) => mounted)
    .sort((a, b) => a.createdAt - b.createdAt);
  const minWidth = isPageKind(activeKind) ? workspacePageRegistry[activeKind].minWidth : undefined;
  return (
    <div hidden={hidden} className="relative h-full" style={{ minWidth }}>
      {tabs.map((tab) => (
        <TabPanel key={`${tab.id}:${tab.refreshKey}`} tab={tab} isActive={tab.id === activeTabId} />
      ))}
    </div>
  );
}

const TabPanel = memo(function TabPanel({ tab, isActive }: PanelProps) {
  if (!isPageKind(tab.kind)) return null;
  const { refreshTab, closeTab } = workspaceTabs();
  return (
    <section
      id={tabPanelId(tab.id)}
      role="tabpanel"
      aria-labelledby={tabButtonId(tab.id)}
      hidden={!isActive}
      className="absolute inset-0"
    >
      <WorkspaceTabErrorBoundary tab={tab} onRetry={refreshTab} onClose={closeTab}>
        <Suspense>
          <TabPage kind={tab.kind} tab={tab} isActive={isActive} />
        </Suspense>
      </WorkspaceTabErrorBoundary>
    </section>
  );
});

/** Inside the boundary: a stored payload may not be what its kind expects. */
function TabPage({ kind, tab, isActive }: PanelProps & { kind: WorkspacePageKind }) {
  const propsOf = workspacePageProps[kind] as (tab: WorkspaceTab, isActive: boolean) => object | undefined;
  const pageProps = propsOf(tab, isActive);
  // A session's next plan comes into the same tab, and must not inherit the edits of the last.
  const key = kind === "plan" ? Object(tab.payload).sourceMessageId : undefined;
  return pageProps && <RegisteredPage key={key} kind={kind} pageProps={pageProps} />;
}
