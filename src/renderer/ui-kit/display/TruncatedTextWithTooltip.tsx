import { useRef } from "react";
import { cn } from "../cn.ts";
import { Tooltip, type TooltipProps } from "../overlays/Tooltip.tsx";
import { useIsCut } from "../useIsCut.ts";

interface TruncatedTextWithTooltipProps extends Pick<TooltipProps, "placement" | "className"> {
  text: string;
}

/** One line of text. When it is cut, it shows whole under the pointer. */
export function TruncatedTextWithTooltip({ text, placement, className }: TruncatedTextWithTooltipProps) {
  const line = useRef<HTMLSpanElement>(null);
  return (
    <Tooltip content={useIsCut(line, text) && text} placement={placement}>
      <span ref={line} className={cn("block min-w-0 truncate", className)}>
        {text}
      </span>
    </Tooltip>
  );
}
