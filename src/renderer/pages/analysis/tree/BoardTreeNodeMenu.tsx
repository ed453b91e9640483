/*
 * Puts renaming and deleting of one tree node behind a button with three dots. The menu changes
 * nothing itself: each item calls back to the row, which opens its name field or has the deletion
 * asked about.
 */
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../../ui-kit/overlays/DropdownMenu.tsx";
import { boardsTexts } from "../boardsTexts.ts";

interface BoardTreeNodeMenuProps {
  /**
   * Used only in the button's label, so that a screen reader can tell the menus of different rows
   * apart.
   */
  name: string;
  /**
   * Only starts the renaming; the new name is typed in the row.
   */
  onRename(): void;
  /**
   * Comes before any question, so the caller has to ask before it deletes.
   */
  onDelete(): void;
}

export function BoardTreeNodeMenu({ name, onRename, onDelete }: BoardTreeNodeMenuProps) {
  const { t } = useTranslation("analysis");
  // The button shows just an icon, so this is the only text that says what it opens.
  const label = useTexts(boardsTexts)("openActions", { name });
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        render={
          <IconButton label={label} className="size-5.5 hover:bg-gray-100">
            <DotsThreeIcon size={14} weight="bold" />
          </IconButton>
        }
      />
      <DropdownMenuContent className="w-auto">
        <DropdownMenuItem onClick={onRename}>
          <PencilSimpleIcon />
          {t("treeRename")}
        </DropdownMenuItem>
        <DropdownMenuItem variant="destructive" className="text-destructive" onClick={onDelete}>
          <TrashIcon />
          {t("treeDelete")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
