/*
 * Draws the bar that walks through a list of calls: two step buttons, a slider and a text that
 * tells the position. It keeps no state of its own; the caller owns the index, and each move goes
 * out through a callback. Dragging the slider to its last stop calls onRealTime and not onSelect.
 */
import { SkipBackIcon } from "@phosphor-icons/react/SkipBack";
import { SkipForwardIcon } from "@phosphor-icons/react/SkipForward";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";

interface ToolCallTimelineProps {
  total: number;
  activeIndex: number;
  /**
   * Apart from activeIndex, because the last call can also be shown by its index: the text then
   * reads 5 / 5 and the next button still works, whereas in real time that button is disabled.
   */
  isRealTime: boolean;
  onSelect(index: number): void;
  onStepBack(): void;
  onStepForward(): void;
  onRealTime(): void;
}

export function ToolCallTimeline({ total, activeIndex, isRealTime, ...actions }: ToolCallTimelineProps) {
  const { t } = useTranslation("chat");
  // Stays at 0 for an empty list, where total - 1 would be -1.
  const lastIndex = Math.max(0, total - 1);
  // A single call leaves nothing to divide by, so its track is full. With 5 calls and activeIndex
  // 1, lastIndex is 4 and the fill is 25%.
  const filled = lastIndex === 0 ? 100 : Math.round((activeIndex / lastIndex) * 100);
  // The index counts from 0, the text from 1. The same text is announced as the slider's value.
  const position = isRealTime ? t("tool.realTime") : `${activeIndex + 1} / ${total}`;
  return (
    <div
      data-slot="replay-timeline"
      className="flex h-11 shrink-0 items-center gap-1 rounded-b-lg border border-border pr-4 pl-2"
    >
      <IconButton label={t("tool.prevCall")} disabled={activeIndex <= 0} onClick={() => actions.onStepBack()}>
        <SkipBackIcon aria-hidden size={16} />
      </IconButton>
      <IconButton label={t("tool.nextCall")} disabled={isRealTime} onClick={() => actions.onStepForward()}>
        <SkipForwardIcon aria-hidden size={16} />
      </IconButton>
      <input
        type="range"
        aria-label={t("toolPanel.title")}
        aria-valuetext={position}
        min={0}
        max={lastIndex || 1}
        value={activeIndex}
        className="focus-ring mx-2 h-6 min-w-0 flex-1 cursor-pointer appearance-none rounded-sm [&::-webkit-slider-thumb]:size-3.5 [&::-webkit-slider-thumb]:appearance-none [&::-webkit-slider-thumb]:rounded-full [&::-webkit-slider-thumb]:bg-primary"
        style={{
          background: `linear-gradient(to right, var(--color-primary) ${filled}%, var(--color-border) ${filled}%) center / 100% 4px no-repeat`,
        }}
        onChange={({ target: { valueAsNumber: index } }) =>
          index >= lastIndex ? actions.onRealTime() : actions.onSelect(index)
        }
      />
      <span className="min-w-16 text-right text-muted-foreground text-xs">{position}</span>
    </div>
  );
}
