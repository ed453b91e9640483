/*
 * Renders the actions menu of one analysis board: toggling the favorite, sharing the link where
 * allowed, and deleting the board. The toggle acts at once, while share and delete only set a
 * state that mounts their dialog, and closing a dialog clears that state. Deleting goes through a
 * separate component that reads the board tree, works out which nodes are affected, runs the
 * mutation and closes the board's tab on success. Telemetry is sent only after the action it
 * reports has succeeded.
 */
import type { BoardTreeDeleteMode } from "@korvane/protocol";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { ShareNetworkIcon } from "@phosphor-icons/react/ShareNetwork";
import { StarIcon } from "@phosphor-icons/react/Star";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../../ui-kit/overlays/DropdownMenu.tsx";
import { boardsTexts } from "../boardsTexts.ts";
import { useDashboardTree } from "../service/analysisQueries.ts";
import { closeBoardTabs } from "../service/boardTabs.ts";
import { findTreeNode, whatGoesWith } from "../service/boardTree.ts";
import { useDeleteBoardTreeNode } from "../service/boardTreeChanges.ts";
import { BoardTreeDeleteDialog } from "../tree/BoardTreeDeleteDialog.tsx";
import { BoardShareDialog } from "./BoardShareDialog.tsx";
import { useBoardFavorite } from "./useBoardFavorite.ts";

interface BoardMenuProps {
  nodeId: string;
  name: string;
  link: string;
  /**
   * Hides the share entry when false; the other two entries don't depend on it.
   */
  canShare: boolean;
}

export function BoardMenu({ nodeId, name, link, canShare }: BoardMenuProps) {
  const { t } = useTranslation("analysis");
  const label = useTexts(boardsTexts)("openActions", { name });
  // Undefined means no dialog is open. One value for both keeps share and delete from showing
  // together.
  const [dialog, setDialog] = useState<"share" | "delete">();
  const { isFavorite, toggle } = useBoardFavorite({ nodeId, name, url: link });
  // Spread into the favorite and share events, so both name the board the same way.
  const board = { dashboard_id: nodeId, dashboard_source: "analysis_board" } as const;
  const close = () => setDialog(undefined);

  async function toggleFavorite() {
    try {
      await toggle();
    } catch {
      // The star says that nothing has changed.
      return;
    }
    // isFavorite is the value from the render in which the click happened, so it still holds the
    // state before the toggle: true here means the favorite was just removed, hence "unfavorite".
    const action = isFavorite ? "unfavorite" : "favorite";
    trackTelemetryEvent("dashboard_favorited", { ...board, action, entry_source: "board_menu" });
    toast.success(t(isFavorite ? "favoriteRemoved" : "favoriteAdded"));
  }

  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger render={<IconButton label={label} />}>
          <DotsThreeIcon size={18} weight="bold" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-auto">
          <DropdownMenuItem onClick={toggleFavorite}>
            <StarIcon weight={isFavorite ? "fill" : "regular"} />
            {t(isFavorite ? "unfavorite" : "favorite")}
          </DropdownMenuItem>
          {canShare && (
            <DropdownMenuItem onClick={() => setDialog("share")}>
              <ShareNetworkIcon />
              {t("share")}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem variant="destructive" className="text-destructive" onClick={() => setDialog("delete")}>
            <TrashIcon />
            {t("delete")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog === "share" && (
        <BoardShareDialog
          link={link}
          onCopied={() =>
            trackTelemetryEvent("dashboard_shared", { ...board, share_channel: "copy_link", share_scope: "link" })
          }
          onClose={close}
        />
      )}
      {dialog === "delete" && <DeleteBoardDialog nodeId={nodeId} name={name} onClose={close} />}
    </>
  );
}

/** Closes only this board's tab: those of its children stay, for people to look at once more. */
function DeleteBoardDialog({ nodeId, name, onClose }: { nodeId: string; name: string; onClose(): void }) {
  // Empty until the tree has been read; the dialog is then told that the board has no children.
  const nodes = useDashboardTree().data?.tree.nodes ?? [];
  const deletion = useDeleteBoardTreeNode();

  function remove(mode: BoardTreeDeleteMode) {
    // Worked out from the tree at the moment of confirming, as the chosen mode decides which nodes
    // are affected.
    const affectedNodeIds = whatGoesWith(nodes, nodeId, mode).nodeIds;
    // The rejection handler is the second argument of then, so it covers a failed mutation but not
    // an error thrown in the success handler.
    deletion.mutateAsync({ nodeId, mode, affectedNodeIds }).then(
      () => {
        const source = { dashboard_source: "analysis_board", delete_source: "board_menu" } as const;
        trackTelemetryEvent("dashboard_deleted", { dashboard_id: nodeId, ...source });
        closeBoardTabs([nodeId]);
      },
      // The user has been told, and can try again.
      () => {},
    );
  }

  return (
    <BoardTreeDeleteDialog
      nodeName={name}
      hasChildren={(findTreeNode(nodes, nodeId)?.node.children.length ?? 0) > 0}
      isDeleting={deletion.isPending}
      onConfirm={remove}
      onClose={onClose}
    />
  );
}
