import type { ReactNode, Ref } from "react";
import { StatusIcon } from "../feedback/StatusIcon.tsx";
import { announcement, type Status } from "../feedback/status.ts";

export interface HintTooltipProps {
  ref?: Ref<HTMLDivElement>;
  visible: boolean;
  variant: Status;
  title?: ReactNode;
}

/** A status bubble above the nearest positioned container, shown while a condition holds. */
export function HintTooltip({ ref, visible, variant, title }: HintTooltipProps) {
  if (!visible) return null;
  return (
    <div
      ref={ref}
      {...announcement(variant === "error")}
      // The bubble belongs to its field: it goes under a dialog that covers the field.
      className="[body:has([aria-modal])_&:not([aria-modal]_*)]:z-10 pointer-events-none absolute bottom-full left-1/2 z-popover mb-2 flex w-max max-w-62.5 -translate-x-1/2 animate-hint items-center gap-2 rounded-md bg-gray-700 px-3 py-2 text-sm text-white backdrop-blur-sm motion-reduce:animate-none"
    >
      <StatusIcon status={variant} weight="bold" className="text-white" />
      <span className="wrap-anywhere min-w-0">{title}</span>
    </div>
  );
}
