/*
 * Draws one toggle button per mood and hands the clicked one to its parent. It keeps no state of
 * its own: the pressed look follows from the value passed in, so a click shows once the parent has
 * passed the mood back.
 */
import { SmileyIcon } from "@phosphor-icons/react/Smiley";
import { SmileyMehIcon } from "@phosphor-icons/react/SmileyMeh";
import { SmileySadIcon } from "@phosphor-icons/react/SmileySad";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { MOODS, type Mood } from "./FeedbackDraft.ts";

interface MoodPickerProps {
  /**
   * Null while nothing is chosen, and then no button is pressed.
   */
  value: Mood | null;
  invalid: boolean;
  /**
   * Also called when the chosen mood is clicked again, with that same mood: a click never clears
   * the choice.
   */
  onChange(mood: Mood): void;
}

/**
 * Looked up by the entries of MOODS, which serve as translation keys too.
 */
const FACES = { satisfied: SmileyIcon, neutral: SmileyMehIcon, dissatisfied: SmileySadIcon };

export function MoodPicker({ value, invalid, onChange }: MoodPickerProps) {
  const { t } = useTranslation("common");
  return (
    <fieldset aria-label={t("howAreYouFeeling")} className="grid grid-cols-3 gap-2">
      {MOODS.map((mood) => {
        const Face = FACES[mood];
        const isChosen = mood === value;
        return (
          <button
            key={mood}
            type="button"
            aria-pressed={isChosen}
            className={cn(
              "focus-ring flex flex-col items-center gap-1 rounded-md border border-input py-2 text-muted-foreground text-xs hover:bg-gray-50",
              invalid && "border-destructive",
              isChosen && "border-foreground bg-accent text-foreground shadow-xs hover:bg-accent",
            )}
            onClick={() => onChange(mood)}
          >
            <Face size={20} weight={isChosen ? "fill" : "regular"} />
            {t(mood)}
          </button>
        );
      })}
    </fieldset>
  );
}
