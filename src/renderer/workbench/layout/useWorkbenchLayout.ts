import { useMemo } from "react";
import { useActiveTabKind } from "../tabs/useWorkspaceTabsStore.ts";
import { computeWorkbenchLayout, type LayoutPreset, type WorkbenchLayout } from "./computeWorkbenchLayout.ts";
import { useWorkbenchLayoutBoundStore } from "./useWorkbenchLayoutBoundStore.ts";

/** What is on screen. It changes with every step of the divider, so keep the component that calls it small. */
export function useWorkbenchLayout(preset: LayoutPreset = "standard"): WorkbenchLayout {
  const { layoutState, viewportWidth, analysisPanelVisible, pinnedZone } = useWorkbenchLayoutBoundStore();
  const isAnalysisPage = useIsAnalysisPage();
  return useMemo(
    () =>
      computeWorkbenchLayout(layoutState, viewportWidth, preset, { isAnalysisPage, analysisPanelVisible, pinnedZone }),
    [layoutState, viewportWidth, preset, isAnalysisPage, analysisPanelVisible, pinnedZone],
  );
}

export function useIsAnalysisPage(): boolean {
  const kind = useActiveTabKind();
  return kind === "analysis" || kind === "analysis-board";
}
