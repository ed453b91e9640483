/*
 * Builds the side column of the analysis pages: home and search at the top, the board tree in the
 * middle, and a way to connect apps at the bottom. The tree comes from a query and goes down to
 * BoardTreePanel, which does the editing and dragging. Search and tree both open a board through
 * openAnalysisBoard, so a board is opened alike from either. Going home and closing the column are
 * left to the parent.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { HouseIcon } from "@phosphor-icons/react/House";
import { PlugsIcon } from "@phosphor-icons/react/Plugs";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import type { BoardTreeNavProps } from "../../../workbench/frame/regionSlots.ts";
import { NavigationEdgeButton } from "../../../workbench/navigation/NavigationEdgeButton.tsx";
import { boardsTexts } from "../boardsTexts.ts";
import { useDashboardTree } from "../service/analysisQueries.ts";
import { openAnalysisBoard } from "../service/openAnalysisBoard.ts";
import { BoardTreePanel } from "./BoardTreePanel.tsx";
import { BoardTreeSearch } from "./BoardTreeSearch.tsx";

/**
 * Shared by the home and connect buttons, so that their icons and texts line up.
 */
const ROW = "w-full justify-start px-2 text-gray-700";

/** The column beside the navigation: the way to every board. */
export function BoardTreeNav({ selectedNodeId, onClose, onGoHome }: BoardTreeNavProps) {
  const { t } = useTranslation("analysis");
  // This text comes from boardsTexts, apart from the "analysis" translations used for the rest.
  const hideLabel = useTexts(boardsTexts)("hideBoardTree");
  // Undefined until the tree has arrived. The panel gets an empty list meanwhile, and the buttons
  // around it work already.
  const tree = useDashboardTree().data?.tree;
  return (
    <nav aria-label={t("common:analysis")} className="flex h-full flex-col">
      <div className="flex flex-col gap-1 p-2 pb-1">
        <Button variant="ghost" size="sm" className={ROW} onClick={onGoHome}>
          <HouseIcon size={16} />
          {t("home")}
        </Button>
        <BoardTreeSearch onSelect={openAnalysisBoard} />
      </div>
      <BoardTreePanel nodes={tree?.nodes ?? []} selectedNodeId={selectedNodeId} onNodeOpen={openAnalysisBoard} />
      <div className="border-t p-2">
        <Button
          variant="ghost"
          size="sm"
          className={ROW}
          onClick={() => openWebAdminPage("/app/enterprise/app-market")}
        >
          <PlugsIcon size={16} />
          {t("connectNewApp")}
        </Button>
      </div>
      <NavigationEdgeButton label={hideLabel} onClick={onClose}>
        <CaretLeftIcon size={12} weight="bold" />
      </NavigationEdgeButton>
    </nav>
  );
}
