import { cn } from "../cn.ts";

export interface FrameState {
  disabled?: boolean;
  error?: boolean;
  /** A trigger whose popup is open looks focused wherever the focus is. */
  open?: boolean;
}

/** The frame of every text field and picker. The border carries the state; the ring only shows focus. */
export function inputFrame({ disabled, error, open }: FrameState): string {
  const frame = "rounded-md border text-sm outline-none";
  if (disabled) return cn(frame, "cursor-not-allowed border-gray-150 bg-gray-100 text-muted-foreground");
  return cn(
    frame,
    "bg-background text-foreground focus-within:ring-3 focus-within:outline-hidden",
    open && "ring-3",
    error && "border-destructive ring-ring-error",
    !error && "ring-ring-frame focus-within:border-gray-400",
    !error && (open ? "border-gray-400" : "border-input not-focus-within:hover:border-gray-400/70"),
  );
}
