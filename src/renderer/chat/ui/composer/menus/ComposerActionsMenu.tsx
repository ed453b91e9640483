import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { PaperclipIcon } from "@phosphor-icons/react/Paperclip";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { type RefObject, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { isFocusFree } from "../../../../ui-kit/fieldInUse.ts";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";
import type { SkillChoice } from "../pickers/SkillChoice.ts";
import { SkillList } from "../pickers/SkillList.tsx";
import type { ComposerSkill } from "../pickers/skillSources.ts";

export interface ComposerActionsMenuProps {
  /** The message box: the menu is as wide. */
  anchorRef: RefObject<HTMLElement | null>;
  side: "top" | "bottom";
  skills: SkillChoice;
  onPickFile(): void;
  onSelectSkill(skill: ComposerSkill): void;
  onSelectPlan(): void;
  focusEditor(): void;
  planModeDisabled?: boolean;
  hidePlanMode?: boolean;
}

const ICON = { "aria-hidden": true, size: 16, className: "shrink-0 text-gray-600" };

/** What the plus offers: files, a skill, plan mode. */
export function ComposerActionsMenu(props: ComposerActionsMenuProps) {
  const { anchorRef, side, skills, onPickFile, onSelectSkill, onSelectPlan, planModeDisabled, hidePlanMode } = props;
  const { t } = useTranslation("chat");
  const [view, setView] = useState<"actions" | "skills">("actions");

  function showSkills() {
    setView("skills");
    skills.startOver();
  }

  const trigger = (
    <IconButton label={t("editor.addAttachment")} className="data-popup-open:bg-gray-100">
      <PlusIcon aria-hidden size={18} />
    </IconButton>
  );
  return (
    <Dropdown.Root modal={false} onOpenChange={(open) => open && setView("actions")}>
      <Dropdown.Trigger render={trigger} />
      <Dropdown.Popup
        anchor={anchorRef}
        // What was chosen belongs to the message, also by keyboard.
        finalFocus={() => void (isFocusFree() && props.focusEditor())}
        placement={`${side}-start`}
        className={cn("w-(--anchor-width)", view === "skills" && "p-0")}
      >
        {view === "skills" ? (
          <SkillList inMenu choice={skills} onSelect={onSelectSkill} />
        ) : (
          <>
            <Dropdown.Item onClick={onPickFile}>
              <PaperclipIcon {...ICON} />
              {t("editor.addFiles")}
            </Dropdown.Item>
            <Dropdown.Item closeOnClick={false} onClick={showSkills}>
              <PuzzlePieceIcon {...ICON} />
              {t("editor.skills")}
              <CaretRightIcon aria-hidden size={12} weight="bold" className="ml-auto text-gray-500" />
            </Dropdown.Item>
            {!hidePlanMode && (
              <Tooltip content={planModeDisabled && t("editor.planModeUnsupported")}>
                <Dropdown.Item disabled={planModeDisabled} onClick={onSelectPlan}>
                  <ListChecksIcon {...ICON} />
                  {t("editor.planMode")}
                  <span className="truncate text-gray-500 text-xs">{t("editor.planModeDescription")}</span>
                </Dropdown.Item>
              </Tooltip>
            )}
          </>
        )}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
