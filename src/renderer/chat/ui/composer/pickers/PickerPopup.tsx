/*
 * Supplies the frame, rows and notices that the pickers share, along with the ref that brings a
 * highlighted row into view. The popup closes through its owner: it reports a press outside and
 * keeps no open state itself.
 */
import { type ComponentProps, type ReactNode, useRef } from "react";
import { cn } from "../../../../ui-kit/cn.ts";
import { useOutsidePress } from "../../../../ui-kit/useOutsidePress.ts";

export interface PickerPopupProps {
  side: "top" | "bottom";
  onClose(): void;
  children: ReactNode;
}

/** A list at the edge of the message box, as wide as that. The focus stays in the editor, whose keys steer the list. */
export function PickerPopup({ side, onClose, children }: PickerPopupProps) {
  const popupRef = useRef<HTMLDivElement>(null);
  useOutsidePress(popupRef, onClose);
  return (
    <div
      ref={popupRef}
      className={cn(
        "surface-sheet absolute inset-x-0 z-popover animate-popup overflow-hidden rounded-lg shadow-md motion-reduce:animate-none",
        side === "top" ? "bottom-full mb-2" : "top-full mt-2",
      )}
    >
      {children}
    </div>
  );
}

export const PICKER_ROW =
  "focus-ring flex h-8 w-full items-center gap-2 rounded-md px-2 text-left text-sm hover:bg-gray-50 focus-visible:-outline-offset-3! [&_svg]:shrink-0 [&_svg]:text-gray-500";

/**
 * The caller's props come after type and aria-current and can replace them, but className comes
 * last, so one passed in has no effect.
 */
export function PickerRow({ highlighted, ...props }: ComponentProps<"button"> & { highlighted: boolean }) {
  return (
    <button
      type="button"
      aria-current={highlighted || undefined}
      {...props}
      className={cn(PICKER_ROW, highlighted && "bg-accent hover:bg-accent")}
    />
  );
}

/**
 * The status role lets screen readers announce the text without moving the focus.
 */
export function PickerNotice({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      className="wrap-anywhere flex min-h-12 items-center justify-center gap-2 px-3 py-2 text-muted-foreground"
    >
      {children}
    </div>
  );
}

/** A ref for the highlighted row. */
export function scrollIntoList(row: HTMLElement | null): void {
  // React passes null when the row goes. As the function is the same on each render, React calls
  // it when a row gains or loses the highlight and not on every render, so it doesn't disturb
  // scrolling by hand. "nearest" leaves a row alone that is already in view.
  row?.scrollIntoView({ block: "nearest" });
}
