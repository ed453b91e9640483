import { WarningIcon } from "@phosphor-icons/react/Warning";
import { memo, Suspense, useEffect, useLayoutEffect, useRef } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useLastingState } from "../../shell/state/lastingState.tsx";
import { stopAll } from "../../shell/stopAll.ts";
import { useOnlineStatus } from "../../shell/useOnlineStatus.ts";
import { topmostPopup } from "../../ui-kit/overlays/topmostPopup.ts";
import { WorkspaceTabBar } from "../tab-bar/WorkspaceTabBar.tsx";
import { useActiveTabId, useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { RegisteredPage } from "./RegisteredPage.tsx";
import { WorkspaceTabPanels } from "./WorkspaceTabPanels.tsx";

/** The tab strip, and under it the active tab's page or the home page. Fills its parent. */
export const WorkspaceRegion = memo(function WorkspaceRegion() {
  const { t } = useTranslation("common");
  const showsHome = useWorkspaceTabsStore((tabs) => tabs.homeFallbackVisible || tabs.activeTabId === null);
  const hasTabs = useWorkspaceTabsStore(({ tabs }) => tabs.length > 0);
  const isOnline = useOnlineStatus();
  // At a start on the home page nothing waits for tabs that nobody has asked for.
  const [hasShownTabs, setHasShownTabs] = useLastingState("has-shown-tabs", !showsHome);
  if (!showsHome && !hasShownTabs) setHasShownTabs(true);
  useEffect(() => stopAll(closeTabsByKey(), refuseReloadKeys()), []);

  // In a narrow window a wide page is scrolled sideways. The next one begins at its start.
  const scroller = useRef<HTMLDivElement>(null);
  const activeTabId = useActiveTabId();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page is the reason, not an input
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollLeft = 0;
  }, [activeTabId, showsHome]);

  return (
    <div className="flex h-full min-w-0 flex-1 flex-col">
      <div className="window-drag-region surface-frame h-[42px] shrink-0 shadow-[inset_0_-1px_0_var(--color-border)]">
        {hasTabs && <WorkspaceTabBar />}
      </div>
      {!isOnline && (
        <p
          role="status"
          className="flex h-[29px] shrink-0 items-center gap-2 bg-warning-tint px-6 text-warning text-xs"
        >
          <WarningIcon aria-hidden size={14} weight="fill" className="shrink-0" />
          <span className="truncate">{t("currentlyOfflineSomeFeaturesAreUnavailable")}</span>
        </p>
      )}
      <div
        ref={scroller}
        data-slot="workspace-sheet"
        className="surface-sheet min-h-0 flex-1 overflow-x-auto overflow-y-hidden"
      >
        {showsHome && (
          <Suspense>
            <RegisteredPage kind="home" />
          </Suspense>
        )}
        {/* What is half done in a tab stays there while the home page shows. */}
        {hasShownTabs && <WorkspaceTabPanels hidden={showsHome} />}
      </div>
    </div>
  );
});

/** Under a dialog all stays as it is. With no tab in front the key is left alone, and closes the window. */
function closeTabsByKey(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { activeTabId, closeTab } = workspaceTabs();
    const isCovered = topmostPopup() !== undefined;
    if (!(event.ctrlKey || event.metaKey) || event.key !== "w" || (activeTabId === null && !isCovered)) return;
    event.preventDefault();
    if (activeTabId !== null && !isCovered) closeTab(activeTabId);
  };
  // On the way down, so that no editor can keep the key to itself.
  addEventListener("keydown", onKeyDown, true);
  return () => removeEventListener("keydown", onKeyDown, true);
}

/** The whole window would load again, with all that is half typed in it. A screen without tabs can still be reloaded. */
function refuseReloadKeys(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    const isCommandR = (event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === "r";
    if (event.key === "F5" || isCommandR) event.preventDefault();
  };
  addEventListener("keydown", onKeyDown, true);
  return () => removeEventListener("keydown", onKeyDown, true);
}
