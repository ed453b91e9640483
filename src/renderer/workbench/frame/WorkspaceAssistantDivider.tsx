/*
 * Draws the handle between the workspace and the assistant; `useWorkspaceAssistantResize` supplies
 * the behaviour as properties for the `hr`.
 */
import { memo } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { type ResizeSurroundings, useWorkspaceAssistantResize } from "../layout/useWorkspaceAssistantResize.ts";
import { workbenchLayoutMetrics } from "../layout/workbenchLayoutMetrics.ts";

/**
 * A drag changes the assistant's width, which isn't among these props, so the frame's renders
 * during a drag pass the memo by.
 */
export const WorkspaceAssistantDivider = memo(function WorkspaceAssistantDivider(surroundings: ResizeSurroundings) {
  const { t } = useTranslation("common");
  return (
    <hr
      aria-orientation="vertical"
      aria-label={t("resizeWorkspaceAndAssistantPanels")}
      className="absolute left-1/2 z-10 h-full -translate-x-1/2 cursor-col-resize touch-none border-0 [app-region:no-drag]"
      style={{ width: workbenchLayoutMetrics.workspaceAssistantDividerHitAreaWidth }}
      {...useWorkspaceAssistantResize(surroundings)}
    />
  );
});
