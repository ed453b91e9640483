import { cn } from "../../../../ui-kit/cn.ts";
import type { ToolStatus } from "../../../runtime/tools/toolStatus.ts";
import { hasChinese } from "../catalog/toolCopy.ts";

interface StepTextProps {
  children: string;
  status?: ToolStatus;
  className?: string;
}

/** The words of a step: they shimmer while it runs, and are red when it failed. */
export function StepText({ children, status, className }: StepTextProps) {
  return (
    <span
      // A Chinese sentence in an English window needs this for its glyph shapes and for a screen reader's voice.
      lang={hasChinese(children) ? "zh-CN" : undefined}
      className={cn(
        "truncate",
        className,
        status === "running" && "shimmer",
        status === "failed" && "text-destructive",
      )}
    >
      {children}
    </span>
  );
}
