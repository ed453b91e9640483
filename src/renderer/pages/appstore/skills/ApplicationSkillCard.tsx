/*
 * Draws one skill of an application as a card. What it offers depends on `isUsable`: opening the
 * card then leads to the skill's detail tab, and there is a switch, with a chat button while the
 * skill is on. Otherwise opening it calls `onDescribe`, and the card has no controls.
 */
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { SkillSwitch } from "../../skills/SkillSwitch.tsx";
import { addSkillToChat, openSkillDetailTab } from "../../skills/service/skillActions.ts";
import type { SwitchSkill } from "../../skills/service/useSwitchSkill.ts";
import { EntryCard, EntryGlyph } from "../EntryCard.tsx";
import { type ApplicationSkill, titleOfSkill } from "../service/applicationRecords.ts";

interface ApplicationSkillCardProps {
  skill: ApplicationSkill;
  appCode: string;
  /**
   * When `false`, the card's first child is dimmed and the chat button goes; the switch of a
   * usable skill stays, so it can be turned on again.
   */
  enabled: boolean;
  /** The agent has this very version. Otherwise the card only tells what the skill does. */
  isUsable: boolean;
  onSwitch: SwitchSkill;
  onDescribe(): void;
}

export function ApplicationSkillCard(props: ApplicationSkillCardProps) {
  const { skill, appCode, enabled, isUsable, onSwitch, onDescribe } = props;
  const { t } = useTranslation("skills");
  const title = titleOfSkill(skill);
  // Shared by the detail tab, the chat and the switch, so that they mean the same skill. The code
  // identifies it; the title may be a fallback.
  const named = { name: skill.skillCode, title, controlSource: appCode };
  // The chat button is hidden by opacity, not removed, so the keyboard can still reach it; focus
  // within the card shows it just as hovering does.
  return (
    <EntryCard
      data-skill={skill.skillCode}
      icon={
        <EntryGlyph>
          <PuzzlePieceIcon size={18} />
        </EntryGlyph>
      }
      title={title}
      titleLabel={t("skillCardAria", { title })}
      description={skill.description}
      onOpen={() => (isUsable ? openSkillDetailTab(named) : onDescribe())}
      className={cn("group", !enabled && "*:first:opacity-50")}
    >
      {isUsable && (
        <div className="relative flex items-center gap-2">
          {enabled && (
            <IconButton
              label={t("useInChat")}
              aria-label={t("useSkillInChat", { title })}
              onClick={() => addSkillToChat(named)}
              className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
            >
              <ChatCircleIcon size={16} />
            </IconButton>
          )}
          <SkillSwitch skill={{ ...named, enabled }} onSwitch={onSwitch} />
        </div>
      )}
    </EntryCard>
  );
}
