import type { ComponentProps, ReactNode } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { useOwnClicks } from "../../../ui-kit/repeatedClicks.ts";

interface OptionRowProps extends ComponentProps<"button"> {
  /** Stands in the small box before the label: a number, or a check. */
  marker?: ReactNode;
  chosen?: boolean;
  description?: ReactNode;
}

/** One answer to pick, as wide as its card. */
export function OptionRow({ marker, chosen, description, children, ...props }: OptionRowProps) {
  return (
    <button
      type="button"
      data-slot="option"
      // A double click that answers one question would tick a box of the next, too.
      onClickCapture={useOwnClicks()}
      className="focus-ring focus-visible:-outline-offset-3! flex w-full items-start gap-3 rounded-md px-3 py-2 text-left enabled:hover:bg-gray-100 disabled:cursor-not-allowed disabled:opacity-50"
      {...props}
    >
      <span
        aria-hidden
        className={cn(
          "grid size-5 shrink-0 place-items-center rounded-sm font-medium text-xs",
          chosen ? "bg-primary text-primary-foreground" : "border border-input text-gray-600",
        )}
      >
        {marker}
      </span>
      <span className="min-w-0 flex-1">
        <span className="font-medium">{children}</span>
        {description && <span className="block text-muted-foreground">{description}</span>}
      </span>
    </button>
  );
}
