/*
 * Renders a native button in one of several looks and sizes, with a loading state that blocks its
 * presses. The class strings are joined from general to specific, base, variant, size, loading and
 * the caller's own, and `cn` lets the later win, so that order matters.
 */
import type { ComponentProps, MouseEvent } from "react";
import { Spinner } from "../brand/Spinner.tsx";
import { cn } from "../cn.ts";

export type ButtonVariant = "default" | "secondary" | "outline" | "ghost" | "destructive";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  /**
   * Taken from the keys of `SIZES`, so a size added there is accepted here at once.
   */
  size?: keyof typeof SIZES;
  /** Shows a spinner and ignores presses, but keeps its colour and the focus. */
  loading?: boolean;
  fullWidth?: boolean;
}

const BASE =
  "focus-ring inline-flex shrink-0 select-none items-center justify-center gap-1.5 whitespace-nowrap rounded-md font-medium text-sm disabled:cursor-not-allowed disabled:opacity-50 [&_svg]:shrink-0";

/**
 * Each look repeats its resting background under `disabled:`, because `hover:` also matches a
 * disabled button and would change its colour.
 */
const VARIANTS: Record<ButtonVariant, string> = {
  default:
    "bg-primary text-primary-foreground shadow-xs hover:bg-primary-hover active:bg-primary-press disabled:bg-primary",
  secondary:
    "bg-secondary text-secondary-foreground shadow-xs hover:bg-secondary-100 active:bg-secondary-200 disabled:bg-secondary",
  outline:
    "border border-input bg-background text-foreground hover:bg-gray-50 active:bg-gray-100 disabled:bg-background",
  ghost: "text-foreground hover:bg-gray-50 active:bg-gray-100 disabled:bg-transparent",
  destructive:
    "bg-destructive text-destructive-foreground shadow-xs hover:bg-destructive-hover focus-visible:outline-destructive! active:bg-destructive-press disabled:bg-destructive",
};

const SIZES = { regular: "h-9 px-3.5", sm: "h-7 px-2.5", icon: "size-7" };

/** The spinner takes the place of the button's own icon. */
const LOADING = "cursor-progress disabled:cursor-progress disabled:opacity-100 [&>[data-slot=spinner]+svg]:hidden";

/**
 * `loading` does not set `disabled`, which would cost the button its focus. The type defaults to
 * "button" because HTML's own default submits the surrounding form; a submit button has to ask for
 * it.
 */
export function Button({
  variant = "default",
  size = "regular",
  loading = false,
  fullWidth,
  type = "button",
  className,
  onClick,
  children,
  ...props
}: ButtonProps) {
  return (
    <button
      type={type}
      aria-busy={loading || undefined}
      data-destructive={variant === "destructive" || undefined}
      className={cn(BASE, VARIANTS[variant], SIZES[size], loading && LOADING, fullWidth && "w-full", className)}
      onClick={loading ? ignorePress : onClick}
      {...props}
    >
      {loading && <Spinner size={14} />}
      {children}
    </button>
  );
}

/** Also keeps a submit button from sending its form a second time. */
function ignorePress(event: MouseEvent) {
  // Only the default action is cancelled; the click still bubbles to handlers further up.
  event.preventDefault();
}
