/*
 * Draws a title button that shows and hides the content beneath it, and keeps the open state to
 * itself.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type ReactNode, useState } from "react";
import { cn } from "../../../ui-kit/cn.ts";

interface DisclosureProps {
  title: ReactNode;
  startsOpen?: boolean;
  /** Not drawn while it is closed. */
  children: ReactNode;
}

export function Disclosure({ title, startsOpen = false, children }: DisclosureProps) {
  // startsOpen counts on the first render only; changing it later neither opens nor closes the
  // section. Closing unmounts the children, so any state they hold is lost.
  const [isOpen, setOpen] = useState(startsOpen);
  return (
    <div className="space-y-2">
      <button
        type="button"
        aria-expanded={isOpen}
        className="focus-ring wrap-anywhere flex min-h-6 items-center gap-1.5 rounded-sm text-left font-medium"
        onClick={() => setOpen(!isOpen)}
      >
        <CaretRightIcon
          aria-hidden
          size={12}
          weight="bold"
          className={cn("shrink-0 text-gray-500", isOpen && "rotate-90")}
        />
        {title}
      </button>
      {isOpen && children}
    </div>
  );
}
