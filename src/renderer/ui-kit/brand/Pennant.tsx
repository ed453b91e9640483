import { cn } from "../cn.ts";
import type { DrawingProps } from "./DrawingProps.ts";

/** "Your turn". Only for places where a person must answer: used for anything else, it stops working. */
export function Pennant({ size = 12, className }: DrawingProps) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 12 12"
      fill="currentColor"
      className={cn("shrink-0 text-signal", className)}
    >
      <path d="M1 1.5h10L8.2 6 11 10.5H1z" />
    </svg>
  );
}
