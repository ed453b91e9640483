import { cn } from "../cn.ts";
import type { DrawingProps } from "./DrawingProps.ts";

/** The brand spinner at the size of an icon: the agent is at work. */
export function WorkingMark({ size = 16, className }: DrawingProps) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      className={cn("shrink-0 text-primary", className)}
    >
      <g stroke="currentColor" strokeWidth="1.5" className="origin-center animate-spin motion-reduce:animate-none">
        <circle cx="8" cy="8" r="6.8" opacity=".2" />
        <path d="M8 1.2A6.8 6.8 0 0 1 14.8 8" strokeLinecap="round" />
      </g>
      <path fill="currentColor" d="M5 5h6L9.4 8 11 11H5z" />
    </svg>
  );
}
