import { CheckIcon } from "@phosphor-icons/react/Check";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { XIcon } from "@phosphor-icons/react/X";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { Pennant } from "../../../../ui-kit/brand/Pennant.tsx";
import { WorkingMark } from "../../../../ui-kit/brand/WorkingMark.tsx";
import { cn } from "../../../../ui-kit/cn.ts";
import { getExecutionElapsedMs, isTicking } from "../../../runtime/state/executionTimer.ts";
import { FoldCaret } from "../FoldCaret.tsx";
import type { TurnHeader } from "../layout/ThreadRow.ts";
import { statusText } from "./statusText.ts";
import { useNow } from "./useNow.ts";

interface ExecutionHeaderProps extends Omit<TurnHeader, "wantsExpanded"> {
  expanded: boolean;
  onToggle?: () => void;
}

const KINDS = {
  pending: "processing",
  running: "processing",
  settled: "completed",
  failed: "failed",
  cancelled: "cancelled",
} as const;

const ICONS = {
  waiting: <Pennant size={14} />,
  processing: <WorkingMark />,
  completed: <CheckIcon aria-hidden size={14} weight="bold" className="text-success" />,
  failed: <XIcon aria-hidden size={14} weight="bold" className="text-destructive" />,
  cancelled: <MinusIcon aria-hidden size={14} weight="bold" className="text-gray-500" />,
};

/** The line that sums up a turn's work, and folds it once the turn has ended. */
export function ExecutionHeader({ execution, waiting, finalized, expanded, onToggle }: ExecutionHeaderProps) {
  const { t } = useTranslation("chat");
  const controlText = useTexts(chatControlTexts);
  const now = useNow(isTicking(execution) && !waiting);
  const kind = waiting && KINDS[execution.status] === "processing" ? "waiting" : KINDS[execution.status];
  const text = statusText(t, kind, waiting ? undefined : getExecutionElapsedMs(execution, now));
  return (
    <button
      type="button"
      aria-label={`${controlText("execution")}: ${text}`}
      aria-expanded={expanded}
      disabled={!finalized}
      className="focus-ring flex w-full items-center gap-2 rounded-sm font-medium text-gray-600 text-sm enabled:hover:text-foreground"
      onClick={onToggle}
    >
      <span className="grid w-4 shrink-0 place-items-center">{ICONS[kind]}</span>
      <span
        className={cn("whitespace-nowrap", kind === "processing" && "shimmer", kind === "waiting" && "text-foreground")}
      >
        {text}
      </span>
      {finalized && <FoldCaret expanded={expanded} />}
      <span className="h-px flex-1 bg-border" />
    </button>
  );
}
