/*
 * Shows the favorite boards in two forms, a foldable section with a list and a rail button with a
 * menu, and opens the chosen one as an `analysis-board` target. Both read `useFavoriteBoards`,
 * each with its own loaded copy. Removing is offered in the list alone; it changes no state here
 * but announces the change, upon which each mounted copy loads again.
 */
import { StarIcon } from "@phosphor-icons/react/Star";
import { XIcon } from "@phosphor-icons/react/X";
import { useState } from "react";
import { errorMessage } from "#shared/errorMessage.ts";
import { sidebarTexts } from "../../i18n/sidebarTexts.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { TruncatedTextWithTooltip } from "../../ui-kit/display/TruncatedTextWithTooltip.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { DropdownMenuItem } from "../../ui-kit/overlays/DropdownMenu.tsx";
import { endsDoubleClick } from "../../ui-kit/repeatedClicks.ts";
import { FoldCaret } from "../navigation/FoldCaret.tsx";
import { RailMenuButton } from "../navigation/RailMenuButton.tsx";
import { NAV_ROW } from "../navigation/railLook.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { PAGE_GLYPHS } from "../registry/pageGlyphs.ts";
import { FAVORITE_BOARD_TYPE, notifyFavoritesChanged } from "./favoritesChanged.ts";
import { type FavoriteBoard, useFavoriteBoards } from "./useFavoriteBoards.ts";

/**
 * The section starts unfolded, and the choice lives in this component, so it is lost on
 * unmounting. Folding removes the list from the DOM, while the boards stay loaded because the hook
 * sits up here.
 */
export function FavoritesSection() {
  const { t } = useTranslation("common");
  const boards = useFavoriteBoards();
  const [open, setOpen] = useState(true);
  return (
    <div data-slot="favorites" className="mt-auto pt-2">
      <div className="border-t pt-1.5 pb-2">
        <button
          type="button"
          aria-label={t(open ? "collapseItem" : "expandItem", { item: t("favorites") })}
          className={cn(NAV_ROW, "h-8 font-medium text-gray-600 text-xs")}
          onClick={() => setOpen(!open)}
        >
          <StarIcon size={16} className="text-gray-500" />
          <span className="flex-1">{t("favorites")}</span>
          <FoldCaret open={open} />
        </button>
        {open && (
          <ul aria-label={t("favorites")} className="max-h-51 overflow-y-auto">
            {boards.length === 0 && <li className="py-2 pl-9 text-gray-500 text-xs">{t("noFavorites")}</li>}
            {boards.map((board) => (
              <FavoriteBoardItem key={board.nodeId} board={board} />
            ))}
          </ul>
        )}
      </div>
    </div>
  );
}

export function RailFavoritesButton() {
  const { t } = useTranslation("common");
  const boards = useFavoriteBoards();
  return (
    <RailMenuButton Icon={StarIcon} label={t("favorites")}>
      {boards.length === 0 && <DropdownMenuItem disabled>{t("noFavorites")}</DropdownMenuItem>}
      {boards.map((board) => (
        <DropdownMenuItem key={board.nodeId} onClick={() => openBoard(board)}>
          <span className="truncate">{board.name}</span>
        </DropdownMenuItem>
      ))}
    </RailMenuButton>
  );
}

/**
 * The two buttons are siblings inside the item, since a button may not contain another. The remove
 * button is hidden by opacity alone, so it can still take the keyboard focus, and focus anywhere
 * in the row reveals it.
 */
function FavoriteBoardItem({ board }: { board: FavoriteBoard }) {
  const t = useTexts(sidebarTexts);
  // The row stays until the reload that follows a successful removal, so after a failure there is
  // nothing to restore and only the toast appears. Clicks for which `endsDoubleClick` holds are
  // ignored, because by then the next row may have moved up under the pointer.
  const remove = () =>
    window.favoritesAPI
      .remove(FAVORITE_BOARD_TYPE, board.nodeId)
      .then(notifyFavoritesChanged, (error) =>
        toast.error({ title: t("removeFavoriteFailed"), description: errorMessage(error) }),
      );
  return (
    <li className="group relative">
      <button
        type="button"
        className={cn(
          NAV_ROW,
          "h-8 focus-visible:-outline-offset-3! group-hover:bg-gray-50 group-hover:pr-8 group-focus-within:pr-8",
        )}
        onClick={() => openBoard(board)}
      >
        <PAGE_GLYPHS.board size={16} className="shrink-0 text-gray-500" />
        <TruncatedTextWithTooltip text={board.name} />
      </button>
      <IconButton
        label={t("removeFavorite", { name: board.name })}
        tooltipPlacement="right"
        className="absolute top-1 right-1 size-6 opacity-0 hover:bg-gray-100 group-hover:opacity-100 group-focus-within:opacity-100"
        onClick={(event) => !endsDoubleClick(event) && remove()}
      >
        <XIcon size={12} weight="bold" />
      </IconButton>
    </li>
  );
}

/**
 * The whole board becomes the target's params, so a field added to FavoriteBoard is passed along
 * too.
 */
function openBoard(params: FavoriteBoard): void {
  openWorkspaceTarget({ kind: "analysis-board", params });
}
