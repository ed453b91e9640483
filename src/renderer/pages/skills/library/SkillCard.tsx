/*
 * Draws one tile of the skill library, either a working card or a placeholder for a skill that is
 * still being brought in. A click on the card bubbles up to the article, which opens the detail
 * tab unless the click began among the tools on the right. The title's button has no handler of
 * its own and relies on that same path, so keyboard and mouse end in one place. Both kinds of tile
 * share their frame and the letter tile, and both are memoized.
 */
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { memo, useRef } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Highlighted } from "../../../ui-kit/display/Highlighted.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { useIsCut } from "../../../ui-kit/useIsCut.ts";
import { SkillSwitch } from "../SkillSwitch.tsx";
import { addSkillToChat, openSkillDetailTab } from "../service/skillActions.ts";
import type { SwitchSkill } from "../service/useSwitchSkill.ts";
import type { SkillCardItem } from "./SkillGridItem.ts";

/** Plain values only, so that a card is drawn again only when it has changed itself. */
interface SkillCardProps extends Omit<SkillCardItem, "syncState"> {
  /**
   * Marks the hits in the title and the description. Nothing is filtered by it here.
   */
  search: string;
  onSwitch: SwitchSkill;
}

/**
 * Shared by card and placeholder, so that the frame stays the same when one replaces the other.
 */
const CARD = "flex min-w-0 flex-col gap-2 rounded-lg border border-border p-4 text-sm";
/**
 * Four lines of `leading-5`, at 20 px each with a 16 px root font: 4 × 20 = 80. Keep it in step
 * with `line-clamp-4` on the description.
 */
const FOUR_LINES_PX = 80;

/**
 * `memo` compares the props one by one with `Object.is`, which is why the skill's fields come in
 * separately. They are gathered into a new `skill` object on each render, and a caller that passed
 * a new `onSwitch` every time would undo the saving.
 */
export const SkillCard = memo(function SkillCard({ search, onSwitch, ...skill }: SkillCardProps) {
  const { t } = useTranslation("skills");
  const { title, description, enabled, syncCardState } = skill;
  const isUpdating = syncCardState === "updating";
  const descriptionRef = useRef<HTMLParagraphElement>(null);
  // The tooltip gets the description only when the text is cut. Otherwise its content is `false`,
  // as the whole text can be read on the card.
  const isCut = useIsCut(descriptionRef, description, FOUR_LINES_PX);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard presses the title's button, whose click arrives here
    <article
      data-skill={skill.name}
      data-enabled={enabled}
      data-card-state={syncCardState}
      onClick={({ target }) => {
        // `closest` looks at the target and its ancestors, so a click on the icon inside a tool
        // button counts as a click on the tools. Without this test, switching a skill or adding it
        // to the chat would open the detail tab too.
        if (!(target as Element).closest("[data-slot=card-tools]")) openSkillDetailTab(skill);
      }}
      className={cn(CARD, "group cursor-pointer hover:bg-gray-50")}
    >
      <div className="flex items-center gap-2">
        <Initial title={title} isFaded={!enabled} />
        <button
          type="button"
          aria-label={t("skillCardAria", { title })}
          className={cn(
            "focus-ring min-w-0 cursor-pointer truncate rounded-sm font-medium",
            !enabled && "text-muted-foreground",
            isUpdating && "shimmer",
          )}
        >
          <Highlighted text={title} keyword={search} />
        </button>
        <div data-slot="card-tools" className="ml-auto flex shrink-0 items-center gap-2">
          {isUpdating && (
            <Tooltip content={t("skillUpdatingHint")}>
              <span role="img" aria-label={t("skillUpdatingAria", { title })} className="flex text-gray-500">
                <Spinner />
              </span>
            </Tooltip>
          )}
          {skill.canUseInChat && (
            <IconButton
              label={t("useInChat")}
              aria-label={t("useSkillInChat", { title })}
              onClick={() => addSkillToChat(skill)}
              className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
            >
              <ChatCircleIcon size={16} />
            </IconButton>
          )}
          <SkillSwitch skill={skill} onSwitch={onSwitch} />
        </div>
      </div>
      <Tooltip content={isCut && description} placement="bottom" delay={500}>
        <p ref={descriptionRef} className="wrap-anywhere line-clamp-4 text-muted-foreground leading-5">
          <Highlighted text={description} keyword={search} />
        </p>
      </Tooltip>
    </article>
  );
});

/**
 * Has no click handler, switch or chat button. The grey bars stand where the description will be.
 */
export const SkillPlaceholderCard = memo(function SkillPlaceholderCard({ title }: { title: string }) {
  const { t } = useTranslation("skills");
  return (
    <article data-enabled={false} data-card-state="initializing" className={cn(CARD, "text-muted-foreground")}>
      <div className="flex items-center gap-2">
        <Initial title={title} isFaded />
        <span className="truncate font-medium">{title}</span>
        <span className="ml-auto flex shrink-0 items-center gap-1.5 text-xs">
          <Spinner />
          {t("initializingLoading")}
        </span>
      </div>
      <div className="mt-1 h-3 rounded-sm bg-gray-100" />
      <div className="h-3 w-2/3 rounded-sm bg-gray-100" />
    </article>
  );
});

function Initial({ title, isFaded }: { title: string; isFaded: boolean }) {
  // Destructuring a string goes by code points, so an emoji at the start isn't split in half. "
  // pdf tools" gives "P", and a blank title falls back to "S".
  const [initial = "S"] = title.trim();
  return (
    <span
      aria-hidden
      className={cn(
        "grid size-7 shrink-0 place-items-center rounded-md font-semibold",
        isFaded ? "bg-gray-100 text-gray-600" : "bg-primary-tint text-primary",
      )}
    >
      {initial.toUpperCase()}
    </span>
  );
}
