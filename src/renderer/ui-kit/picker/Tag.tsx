/*
 * Draws the chips of a multiple choice: a tag with its remove button, and a counter in the same
 * style. The button lies inside the trigger, so it keeps its presses from it and hands over the
 * focus before it reports the removal.
 */
import { XIcon } from "@phosphor-icons/react/X";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";

export interface TagProps {
  children: ReactNode;
  removeLabel: string;
  onRemove: () => void;
  /** A disabled tag is dimmed and has no remove button. */
  disabled?: boolean;
  labelClassName?: string;
}

const TAG = "inline-flex h-6 shrink-0 items-center gap-1 rounded-sm bg-muted px-1.5 text-xs";

/** One chosen value inside a picker's trigger. */
export function Tag({ children, removeLabel, onRemove, disabled = false, labelClassName }: TagProps) {
  return (
    <span data-slot="tag" className={cn(TAG, "max-w-full", disabled && "bg-gray-200 text-muted-foreground")}>
      <span className={cn("max-w-37.5 truncate", labelClassName)}>{children}</span>
      {!disabled && (
        <button
          type="button"
          aria-label={removeLabel}
          className="focus-ring shrink-0 rounded-sm text-gray-500 hover:text-foreground"
          onMouseDown={(event) => {
            // Without the default action the press takes no focus, which stays where it was, for
            // example in a search box.
            event.preventDefault();
            event.stopPropagation();
          }}
          onClick={(event) => {
            event.stopPropagation();
            // Comes before onRemove: once the tag is gone, the button can no longer find the
            // trigger around it, and its focus would be lost.
            if (event.currentTarget === document.activeElement)
              event.currentTarget.closest<HTMLElement>("[role=combobox]")?.focus();
            onRemove();
          }}
        >
          <XIcon size={12} weight="bold" />
        </button>
      )}
    </span>
  );
}

/** Stands for the tags that have no room. */
export function TagCounter({ count, ...props }: { count: number } & ComponentProps<"span">) {
  return (
    <span data-slot="tag-counter" className={cn(TAG, "outline-none")} {...props}>
      +{count}
    </span>
  );
}
