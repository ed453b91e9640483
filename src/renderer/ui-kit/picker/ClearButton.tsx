import { XIcon } from "@phosphor-icons/react/X";
import type { ReactNode } from "react";
import { cn } from "../cn.ts";

export interface ClearButtonProps {
  label: string;
  onClear: () => void;
  /** A hidden button keeps its place, but can't be reached or pressed. */
  hidden?: boolean;
  /** Replaces the cross and its grey circle. */
  icon?: ReactNode;
  className?: string;
}

/** Stands in a picker's frame beside the trigger, over its right end; pressing it neither opens nor closes the popup. */
export function ClearButton({ label, onClear, hidden = false, icon, className }: ClearButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      aria-hidden={hidden || undefined}
      tabIndex={hidden ? -1 : 0}
      className={cn(
        "focus-ring absolute top-1/2 right-3 grid size-4 -translate-y-1/2 place-items-center rounded-full transition-opacity duration-100",
        icon === undefined && "bg-gray-400 text-background hover:bg-gray-600",
        hidden && "pointer-events-none opacity-0",
        className,
      )}
      onClick={({ currentTarget }) => {
        // The button goes away with the value, and would take the focus along.
        if (currentTarget === document.activeElement)
          currentTarget.parentElement?.querySelector<HTMLElement>("[role=combobox]")?.focus();
        onClear();
      }}
    >
      {icon ?? <XIcon size={12} weight="bold" />}
    </button>
  );
}
