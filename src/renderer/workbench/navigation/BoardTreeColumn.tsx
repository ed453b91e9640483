/*
 * Shows the board tree at its stored width while an analysis page is in front, with the front
 * tab's node selected. Closing the tree hides it in the layout store and leaves an edge button,
 * which sets it visible again.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { Suspense, useEffect } from "react";
import { sidebarTexts } from "../../i18n/sidebarTexts.ts";
import { useTexts } from "../../i18n/useTranslation.ts";
import { useRegionSlots } from "../frame/regionSlots.ts";
import { useIsAnalysisPage, useWorkbenchLayout } from "../layout/useWorkbenchLayout.ts";
import { useWorkbenchLayoutActions } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { activeTabOf } from "../tabs/model/WorkspaceTabsState.ts";
import { useWorkspaceTabsStore } from "../tabs/useWorkspaceTabsStore.ts";
import { NavigationEdgeButton } from "./NavigationEdgeButton.tsx";

/** Beside the navigation on the analysis pages: the board tree, or the button that brings it back. */
export function BoardTreeColumn() {
  // The content is a component of its own, so it mounts on entering the analysis pages and
  // unmounts on leaving them.
  return useIsAnalysisPage() && <OnAnalysisPage />;
}

function OnAnalysisPage() {
  const t = useTexts(sidebarTexts);
  const BoardTreeNav = useRegionSlots((slots) => slots.BoardTreeNav);
  const { visible, width } = useWorkbenchLayout().secondaryNav;
  const { setAnalysisPanelVisible } = useWorkbenchLayoutActions();
  const selectedNodeId = useActiveBoardNodeId();
  // Runs on mount, so a tree closed earlier is back on the next visit. Closing it during a visit
  // does not run this again.
  useEffect(() => setAnalysisPanelVisible(true), [setAnalysisPanelVisible]);

  if (!visible) {
    return (
      <NavigationEdgeButton label={t("showBoardTree")} onClick={() => setAnalysisPanelVisible(true)}>
        <CaretRightIcon size={12} weight="bold" />
      </NavigationEdgeButton>
    );
  }
  return (
    <div data-slot="board-tree-column" className="shrink-0 border-l" style={{ width }}>
      <Suspense>
        <BoardTreeNav
          selectedNodeId={selectedNodeId}
          onClose={() => setAnalysisPanelVisible(false)}
          onGoHome={() => openWorkspaceTarget({ kind: "analysis" })}
        />
      </Suspense>
    </div>
  );
}

function useActiveBoardNodeId(): string | null {
  // The selector returns a string or null, so tab changes that leave the node id alone cause no
  // new render.
  return useWorkspaceTabsStore((tabs) => {
    const tab = activeTabOf(tabs);
    // `Object()` turns a null or undefined payload into an empty object, so reading `nodeId`
    // cannot throw.
    const nodeId: unknown = tab?.kind === "analysis-board" && Object(tab.payload).nodeId;
    return typeof nodeId === "string" ? nodeId : null;
  });
}
