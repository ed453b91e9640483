/*
 * Draws a quarter arc over a faint full circle and turns both, except for users who ask for
 * reduced motion.
 */
import { cn } from "../cn.ts";
import type { DrawingProps } from "./DrawingProps.ts";

/** The small turning arc, in the colour of the text around it. */
export function Spinner({ size = 16, className }: DrawingProps) {
  // The stroke scales with the drawing: 2 units are 2 pixels at size 16 but would be 4 at size 32,
  // where 1.2 gives 2.4.
  return (
    <svg
      aria-hidden="true"
      data-slot="spinner"
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth={size > 24 ? 1.2 : 2}
      strokeLinecap="round"
      className={cn("shrink-0 animate-spin motion-reduce:animate-none", className)}
    >
      <circle cx="8" cy="8" r="6.2" opacity=".2" />
      <path d="M8 1.8A6.2 6.2 0 0 1 14.2 8" />
    </svg>
  );
}
