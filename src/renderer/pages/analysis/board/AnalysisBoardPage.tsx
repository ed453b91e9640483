/*
 * Shows a published board in a frame, under a header to rename it, add it to the chat or ask for
 * one. Name and link come from the tab's props and the dashboard tree; the link goes through a
 * handoff to become the frame's address. That address ties the rest together: the chat button
 * waits until it has loaded, and starts afresh when it changes. A new text version of the board
 * goes into the handoff and may bring a notice.
 */
import { ChatCircleTextIcon } from "@phosphor-icons/react/ChatCircleText";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { useEffect, useRef, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { useWebAdminHandoffFrame } from "../../../shell/web-admin/useWebAdminHandoffFrame.ts";
import { WebAdminFrame } from "../../../shell/web-admin/WebAdminFrame.tsx";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { isRepeatedClick } from "../../../ui-kit/repeatedClicks.ts";
import type { WorkspacePageProps } from "../../../workbench/registry/workspacePageProps.ts";
import { AccessForbiddenPage } from "../../../workbench/workspace/errorPages.tsx";
import { OnceShown } from "../../../workbench/workspace/OnceShown.tsx";
import { boardsTexts } from "../boardsTexts.ts";
import { useDashboardTree } from "../service/analysisQueries.ts";
import { findTreeNode } from "../service/boardTree.ts";
import { useRenameBoardTreeNode } from "../service/boardTreeChanges.ts";
import { useBoardTextNumber } from "../service/followBoardChanges.ts";
import { addBoardToChat, askForBoard } from "./addBoardToChat.ts";
import { BoardMenu } from "./BoardMenu.tsx";
import { BoardTitle } from "./BoardTitle.tsx";
import { useShownBoard } from "./useShownBoard.ts";

/** One board as the web console publishes it, or the place where one can be made. */
export function AnalysisBoardPage({ isActive, ...board }: WorkspacePageProps<"analysis-board">) {
  // `isActive` ends here, so a change of tab alone gives `BoardPage` no new props.
  return (
    <OnceShown name={board.frameName} isActive={isActive}>
      <BoardPage {...board} />
    </OnceShown>
  );
}

function BoardPage(props: Omit<WorkspacePageProps<"analysis-board">, "isActive">) {
  const { nodeId } = props;
  const { t } = useTranslation("analysis");
  const tree = useDashboardTree();
  // Until the tree is there the list is empty and no node is found, so the props have to do.
  const node = findTreeNode(tree.data?.tree.nodes ?? [], nodeId)?.node;
  // The tree's name comes first, as it follows a rename, while the tab keeps the name it was
  // opened with. For the link it is the other way round.
  const name = node?.name ?? props.name;
  // A node that becomes a board while its tab is open doesn't tell the tab.
  const link = props.url || node?.url || "";
  // Without a link only the tree can say that there is no board.
  const isUnknown = !link && !tree.data;
  const { mutate: rename } = useRenameBoardTreeNode();

  const version = useBoardTextNumber(nodeId);
  const handoff = useWebAdminHandoffFrame(props.frameName, link || null, { openedAt: props.openedAt, version });
  // State and not a ref, because the hooks below have to run again once the frame is there.
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  useChangeNotice(version, frame);
  const shownBoard = useShownBoard({ nodeId, link, frame, iframeUrl: handoff.iframeUrl });
  // Holds the address that has loaded, not merely that something has. With a new `iframeUrl` the
  // two differ, and the chat button is disabled until the next load event.
  const [loadedUrl, setLoadedUrl] = useLastingState<string | null>(`loaded-board:${props.frameName}`, null);
  const reportLoad = useLoadReport(nodeId, handoff.handoffStartedAt);

  return (
    <div data-slot="board-page" className="flex h-full flex-col">
      <header className="page-x flex h-15 shrink-0 items-center gap-2 border-b">
        <BoardTitle name={name} onRename={(newName) => rename({ nodeId, name: newName })} />
        <div className="ml-auto flex shrink-0 items-center gap-1">
          {link || isUnknown ? (
            <AddToChatButton
              key={handoff.iframeUrl}
              nodeId={nodeId}
              name={name}
              shownBoard={shownBoard}
              // A board that has yet to load hears no question, and would pass for one that can't answer.
              disabled={!handoff.iframeUrl || loadedUrl !== handoff.iframeUrl}
            />
          ) : (
            <Button size="sm" onClick={() => askForBoard({ nodeId, name })}>
              <PlusIcon size={16} />
              {t("createAsset")}
            </Button>
          )}
          <BoardMenu nodeId={nodeId} name={name} link={link} canShare={handoff.iframeUrl !== null} />
        </div>
      </header>
      <div className="min-h-0 flex-1">
        <WebAdminFrame
          onFrame={setFrame}
          handoff={handoff}
          title={name}
          loadingText={t("loadingPreview")}
          failureTitle={t("failedToLoadTemplate")}
          onLoad={() => {
            setLoadedUrl(handoff.iframeUrl);
            reportLoad();
          }}
        >
          {isUnknown ? (
            <UnknownBoard tree={tree} />
          ) : handoff.forbidden ? (
            <AccessForbiddenPage />
          ) : (
            <StatusPanel className="h-full" icon={<PresentationChartIcon />} title={t("noBoard")} />
          )}
        </WebAdminFrame>
      </div>
    </div>
  );
}

function UnknownBoard({ tree }: { tree: ReturnType<typeof useDashboardTree> }) {
  const { t } = useTranslation("analysis");
  // Without an error the tree is still on its way. After one, `isFetching` shows that the retry is
  // running.
  if (!tree.isError) return <LoadingState className="h-full" text={t("loadingPreview")} />;
  const title = t("failedToLoadTemplate");
  return <FailedState className="h-full" title={title} isRetrying={tree.isFetching} onRetry={tree.refetch} />;
}

interface AddToChatButtonProps {
  nodeId: string;
  name: string;
  shownBoard: ReturnType<typeof useShownBoard>;
  disabled: boolean;
}

function AddToChatButton({ nodeId, name, shownBoard, disabled }: AddToChatButtonProps) {
  const { t } = useTranslation("analysis");
  // The button has the frame's address as its key, so this begins as false for each new address,
  // even while a question to the old page is still open.
  const [isAdding, setAdding] = useState(false);

  async function add() {
    // The board is looked up at the click, not at the render, and may be gone by then.
    if (!shownBoard.current) return;
    setAdding(true);
    const isAdded = await addBoardToChat({ nodeId, name }, shownBoard.current);
    setAdding(false);
    // Only a board that did reach the chat is counted.
    if (!isAdded) return;
    trackTelemetryEvent("dashboard_added_to_chat", { dashboard_id: nodeId, dashboard_source: "analysis_board" });
  }

  return (
    <Button
      size="sm"
      disabled={disabled}
      loading={isAdding}
      onClick={(event) => void (isRepeatedClick(event) || add())}
    >
      <ChatCircleTextIcon size={16} />
      {t("addToChat")}
    </Button>
  );
}

/** For whoever is working in the board: a filter that they have typed goes with the old page. */
function useChangeNotice(version: number, frame: HTMLIFrameElement | null): void {
  const t = useTexts(boardsTexts);
  // Begins with the present version, so the first showing brings no notice.
  const shown = useRef(version);
  useEffect(() => {
    // The effect also runs when the frame or the language changes, which is no change of the
    // board.
    if (shown.current === version) return;
    // Noted before the focus is checked. A change that came while nobody was in the board isn't
    // announced later, when they click into it.
    shown.current = version;
    // While the focus is inside a frame's page, the document outside has the frame itself as its
    // active element.
    if (frame && frame === document.activeElement) toast.info(t("loadedAnew"));
  }, [version, frame, t]);
}

/** For the frame's load event. What the board itself loads afterwards doesn't count. */
function useLoadReport(nodeId: string, handoffStartedAt: number | null): () => void {
  // Undefined at first, so the first load is reported. Later loads of the same board, as after a
  // new version, are not, and another `nodeId` counts again.
  const reportedNodeId = useRef<string>(undefined);
  return () => {
    if (reportedNodeId.current === nodeId) return;
    reportedNodeId.current = nodeId;
    // Without a start there is no duration to tell, but the board still counts as opened.
    if (handoffStartedAt !== null) {
      // From 1200.2 to 1950.9 ms is 750.7, sent as 751.
      const duration_ms = Math.round(performance.now() - handoffStartedAt);
      trackTelemetryEvent("desktop_handoff_iframe_loaded", { duration_ms });
    }
    trackTelemetryEvent("dashboard_opened", { dashboard_id: nodeId, dashboard_type: "published" });
  };
}
