import { cn } from "../cn.ts";
import type { DrawingProps } from "./DrawingProps.ts";

/** Staff and pennant, together a K. It stands for the product and for the agent; indigo, white or black. */
export function Mark({ size = 24, className }: DrawingProps) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="currentColor"
      className={cn("shrink-0 text-primary", className)}
    >
      <path d="M3 3h3.6v18H3zM8.4 3H21l-5.4 9L21 21H8.4z" />
    </svg>
  );
}
