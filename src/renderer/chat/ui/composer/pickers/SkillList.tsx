/*
 * Renders the state of a SkillChoice as an error with a retry, a notice, a spinner or grouped
 * rows. The same rows serve two surroundings: as buttons in the popup, where the store's highlight
 * marks them, and as items of a dropdown menu. Grouping changes how the skills are laid out but
 * keeps each one's index in the store's list, which the highlight refers to.
 */
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { useStore } from "zustand";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import type { Translate } from "../../../../i18n/i18n.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { Spinner } from "../../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../../ui-kit/cn.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";
import { PICKER_ROW, PickerNotice, PickerRow, scrollIntoList } from "./PickerPopup.tsx";
import type { SkillChoice } from "./SkillChoice.ts";
import { type ComposerSkill, skillSourceKey, titleCaseSkillSource } from "./skillSources.ts";

export interface SkillListProps {
  choice: SkillChoice;
  /** The rows are the items of the menu around the list, which moves the highlight itself. */
  inMenu?: boolean;
  onSelect(skill: ComposerSkill): void;
}

/** The skills, grouped by where they come from. A reload keeps them on show. */
export function SkillList({ choice, inMenu = false, onSelect }: SkillListProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  const { skills, highlightedIndex, status, error } = useStore(choice.state);

  // This comes first, so that an error hides skills loaded earlier as well. It matches
  // SkillChoice, which reports no highlighted skill in this state.
  if (status === "error") {
    const retry = (
      <Button variant="outline" size="sm" onClick={choice.load}>
        {texts("skillsRetry")}
      </Button>
    );
    // In a menu the button has to be an item to be reached by the menu's keys. It leaves the menu
    // open, so that the result of the retry can be seen there.
    return (
      <PickerNotice>
        {error || texts("skillsLoadFailed")}
        {inMenu ? <Dropdown.Item nativeButton closeOnClick={false} render={retry} /> : retry}
      </PickerNotice>
    );
  }
  if (skills.length === 0 && status === "ready") return <PickerNotice>{t("skill.noSkills")}</PickerNotice>;
  // What is left here is "idle" or "loading", so the spinner also shows before the first load has
  // begun.
  if (skills.length === 0) {
    return (
      <PickerNotice>
        <Spinner size={14} />
        {texts("skillsLoading")}
      </PickerNotice>
    );
  }
  // The scroll padding at the top is as high as a group's sticky heading. Without it a row
  // scrolled into view could end up beneath the heading.
  return (
    <div className="max-h-66 scroll-pt-7 scroll-pb-1 overflow-y-auto px-1 pb-1">
      {groupsOf(skills, t).map(({ key, label, items }) => (
        <fieldset key={key} aria-label={label} className="min-w-0">
          <div
            aria-hidden
            className="sticky top-0 truncate bg-popover px-2 font-medium text-gray-600 text-xs leading-7"
          >
            {label}
          </div>
          {items.map(({ skill, index }) => (
            <SkillRow key={index} {...{ skill, inMenu, onSelect }} highlighted={index === highlightedIndex} />
          ))}
        </fieldset>
      ))}
    </div>
  );
}

type SkillRowProps = Omit<SkillListProps, "choice"> & { skill: ComposerSkill; highlighted: boolean };

function SkillRow({ skill, inMenu, highlighted, onSelect }: SkillRowProps) {
  const { name, description } = skill;
  // The description on show is hidden from screen readers, which get it from this attribute
  // instead and so don't read it as part of the row's name. An empty one leaves the attribute out.
  const row = {
    "aria-description": description || undefined,
    onClick: () => onSelect(skill),
    // The tooltip is for the pointer: on the row itself it would open by keyboard too, over the rows beside it.
    children: (
      <Tooltip content={description} placement="right" delay={300}>
        <span className="flex size-full items-center gap-2">
          <PuzzlePieceIcon aria-hidden size={16} />
          <span className={cn("truncate", description && "max-w-1/2 shrink-0")}>{name}</span>
          {description && (
            <span aria-hidden className="truncate text-gray-500 text-xs">
              {description}
            </span>
          )}
        </span>
      </Tooltip>
    ),
  };
  // Only the popup's rows use the highlight and scroll to it.
  return inMenu ? (
    <Dropdown.Item className={cn(PICKER_ROW, "focus-visible:outline-none!")} {...row} />
  ) : (
    <PickerRow ref={highlighted ? scrollIntoList : undefined} highlighted={highlighted} {...row} />
  );
}

/**
 * A Map keeps the order of insertion, so the groups stand in the order in which their first skills
 * come in the list.
 */
function groupsOf(skills: ComposerSkill[], t: Translate<"chat">) {
  const groups = new Map<string, { key: string; label: string; items: { skill: ComposerSkill; index: number }[] }>();
  for (const [index, skill] of skills.entries()) {
    const source = skillSourceKey(skill.source);
    const label = skill.sourceLabel?.trim() || sourceName(source, t);
    // Source and label together make the group, so skills of one source with different labels
    // stand apart. A skill from "plugin:crm_tools" without a label gets the key
    // "plugin:crm_tools:Crm Tools".
    const key = `${source}:${label}`;
    const group = groups.get(key) ?? { key, label, items: [] };
    group.items.push({ skill, index });
    groups.set(key, group);
  }
  return [...groups.values()];
}

/**
 * Expects a key from skillSourceKey, which has already brought the spellings of the two fixed
 * sources into one form.
 */
function sourceName(source: string, t: Translate<"chat">): string {
  if (source === "builtin") return t("skill.builtIn");
  return source === "personal" ? t("skill.personal") : titleCaseSkillSource(source);
}
