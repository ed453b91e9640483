import { cn } from "../../ui-kit/cn.ts";
import { STATUS_COLORS, type Status } from "../../ui-kit/feedback/status.ts";

export type StateTone = Status | "neutral";

/** A state in a word or two, behind a dot of its colour. */
export function StateMark({ tone, label, className }: { tone: StateTone; label: string; className?: string }) {
  const color = tone === "neutral" ? "text-muted-foreground" : STATUS_COLORS[tone].text;
  return (
    <span className={cn("flex shrink-0 items-center gap-1.5 text-xs", color, className)}>
      <span className="size-1.5 rounded-full bg-current" />
      {label}
    </span>
  );
}
