/*
 * Renders the plus button of the composer and its menu, with the skill list as a submenu. The menu
 * keeps no state: picks go out through the callbacks, and the skill list works on the SkillChoice
 * passed in, which is reset at each opening. Parent menu and submenu share one anchor and
 * placement, so the submenu covers the parent, which turns invisible meanwhile.
 */
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { PaperclipIcon } from "@phosphor-icons/react/Paperclip";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import type { RefObject } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { DropdownMenuSub, DropdownMenuSubTrigger } from "../../../../ui-kit/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";
import type { SkillChoice } from "../pickers/SkillChoice.ts";
import { SkillList } from "../pickers/SkillList.tsx";
import type { ComposerSkill } from "../pickers/skillSources.ts";

export interface ComposerActionsMenuProps {
  /** The message box: the menu is as wide. */
  anchorRef: RefObject<HTMLElement | null>;
  /**
   * The edge of the box at which both popups open, aligned to its start.
   */
  side: "top" | "bottom";
  skills: SkillChoice;
  onPickFile(): void;
  onSelectSkill(skill: ComposerSkill): void;
  onSelectPlan(): void;
  /**
   * Keeps the row in view but disabled, with a tooltip that gives the reason.
   */
  planModeDisabled?: boolean;
  /**
   * Removes the row altogether, whatever planModeDisabled says.
   */
  hidePlanMode?: boolean;
}

const ICON = { "aria-hidden": true, size: 16, className: "shrink-0 text-gray-600" };

/** What the plus offers: files, a skill, plan mode. */
export function ComposerActionsMenu(props: ComposerActionsMenuProps) {
  const { anchorRef, side, skills, onPickFile, onSelectSkill, onSelectPlan, planModeDisabled, hidePlanMode } = props;
  const { t } = useTranslation("chat");
  // Used for both popups. If only one of them changed, the skills would no longer open in the
  // place of the menu they hide.
  const popup = { anchor: anchorRef, placement: `${side}-start` } as const;
  const trigger = (
    <IconButton label={t("editor.addAttachment")} className="data-popup-open:bg-gray-100">
      <PlusIcon aria-hidden size={18} />
    </IconButton>
  );
  // Starting over happens on opening only, so a search left from last time is gone before the list
  // shows. Not being modal leaves the rest of the page usable while the menu is open.
  return (
    <Dropdown.Root modal={false} onOpenChange={(open) => open && skills.startOver()}>
      <Dropdown.Trigger render={trigger} />
      <Dropdown.Popup
        {...popup}
        // The skills take its place.
        className="w-(--anchor-width) has-data-popup-open:pointer-events-none has-data-popup-open:opacity-0"
      >
        <Dropdown.Item onClick={onPickFile}>
          <PaperclipIcon {...ICON} />
          {t("editor.addFiles")}
        </Dropdown.Item>
        <DropdownMenuSub closeParentOnEsc>
          <DropdownMenuSubTrigger openOnHover={false} className="min-h-8 text-sm data-highlighted:bg-accent">
            <PuzzlePieceIcon {...ICON} />
            {t("editor.skills")}
          </DropdownMenuSubTrigger>
          <Dropdown.Popup {...popup} className="w-(--anchor-width) p-0">
            <SkillList inMenu choice={skills} onSelect={onSelectSkill} />
          </Dropdown.Popup>
        </DropdownMenuSub>
        {!hidePlanMode && (
          <Tooltip content={planModeDisabled && t("editor.planModeUnsupported")}>
            <Dropdown.Item disabled={planModeDisabled} onClick={onSelectPlan}>
              <ListChecksIcon {...ICON} />
              {t("editor.planMode")}
              <span className="truncate text-gray-500 text-xs">{t("editor.planModeDescription")}</span>
            </Dropdown.Item>
          </Tooltip>
        )}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
