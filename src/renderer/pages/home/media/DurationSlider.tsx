/*
 * Shows a range input with labels under it and the chosen length written out beside it. It keeps
 * no state: the text from the input goes to onChange, and the slider moves when the new `value`
 * comes back.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";

interface DurationSliderProps {
  id: string;
  min: number;
  max: number;
  /** Seconds. */
  value: string;
  onChange(value: string): void;
}

const TICKS = [5, 10, 15, 20, 25, 30];

/**
 * onChange is split off because `range` is spread last on the input and would otherwise replace
 * the handler that unwraps the event.
 */
export function DurationSlider({ onChange, ...range }: DurationSliderProps) {
  const { t } = useTranslation("common");
  const seconds = t("mediaSeconds", { count: Number(range.value) });
  return (
    <div className="flex items-start gap-4">
      <div className="flex-1">
        <input
          type="range"
          aria-valuetext={seconds}
          className="focus-ring block h-5 w-full rounded-sm accent-primary"
          onChange={(event) => onChange(event.target.value)}
          {...range}
        />
        <div aria-hidden className="flex justify-between text-muted-foreground text-xs">
          {TICKS.map((tick) => (
            <span key={tick} className="w-4 text-center">
              {tick}
            </span>
          ))}
        </div>
      </div>
      <span className="w-20 text-right">{seconds}</span>
    </div>
  );
}
