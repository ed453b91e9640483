import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { STATUS_COLORS, type Status } from "../feedback/status.ts";

export interface BadgeProps extends ComponentProps<"span"> {
  variant?: Status | "neutral";
}

/** A state in a word or two, in its own colour on its own tint. */
export function Badge({ variant = "neutral", className, ...props }: BadgeProps) {
  const colors = variant === "neutral" ? "bg-gray-100 text-gray-600" : Object.values(STATUS_COLORS[variant]);
  return (
    <span
      data-slot="badge"
      className={cn(
        "inline-flex h-5 shrink-0 items-center gap-1 whitespace-nowrap rounded-sm px-1.5 font-medium text-xs",
        colors,
        className,
      )}
      {...props}
    />
  );
}
