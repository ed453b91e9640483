// What the pickers of the generic form are made of, inside the kit's `Picker`.
import { CheckIcon } from "@phosphor-icons/react/Check";
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { isComposingKey } from "../../../ui-kit/isComposingKey.ts";
import { PickerPopup, PickerTrigger } from "../../../ui-kit/picker/Picker.tsx";
import { PickerCaret } from "../../../ui-kit/picker/PickerCaret.tsx";

/**
 * An empty text counts as no choice, and shows the placeholder in a muted colour.
 */
export function ChoiceTrigger({ id, text, placeholder }: { id: string; text?: string; placeholder: string }) {
  return (
    <PickerTrigger id={id} className="cursor-[inherit]">
      <span className={cn("min-w-0 flex-1 truncate", !text && "text-muted-foreground")}>{text || placeholder}</span>
      <PickerCaret />
    </PickerTrigger>
  );
}

interface OptionsPopupProps {
  label: string;
  /** Its first control gets the focus: the search box, or the first row. */
  takesFocus?: boolean;
  children: ReactNode;
}

/**
 * The key handler sits on the popup, so the arrows work from the search box as well as from the
 * rows. The popup is as wide as its trigger and no taller than the room there is, which leaves a
 * long list to scroll inside OptionList.
 */
export function OptionsPopup({ label, takesFocus = true, children }: OptionsPopupProps) {
  return (
    <PickerPopup
      aria-label={label}
      initialFocus={takesFocus}
      className="flex max-h-(--available-height) w-(--anchor-width) flex-col"
      onKeyDown={moveByArrows}
    >
      {children}
    </PickerPopup>
  );
}

export function OptionList({ label, className, ...props }: ComponentProps<"div"> & { label: string }) {
  return (
    <div
      role="listbox"
      aria-label={label}
      className={cn("overflow-y-auto overscroll-contain p-1", className)}
      {...props}
    />
  );
}

/**
 * Being a button, it is chosen with Enter or Space without further code. The option role is also
 * how moveByArrows finds it, so a row without that role would be passed over.
 */
export function OptionRow({ selected, children, ...props }: ComponentProps<"button"> & { selected: boolean }) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-left outline-hidden hover:bg-accent focus-visible:bg-accent aria-selected:font-medium"
      {...props}
    >
      {children}
      {selected && <CheckIcon aria-hidden size={14} weight="bold" className="ml-auto shrink-0 text-primary" />}
    </button>
  );
}

/** A ref. */
export function focusOnArrival(element: HTMLElement | null): void {
  // React also calls a ref with null when the element goes away. Without preventScroll, the
  // browser could scroll to the element as it gets the focus.
  element?.focus({ preventScroll: true });
}

/**
 * Case and the spaces around the search don't count: " us " finds "US Store". An empty search
 * matches every label.
 */
export function matchesSearch(label: string, search: string): boolean {
  return label.toLowerCase().includes(search.trim().toLowerCase());
}

/**
 * Moves the focus through the inputs and rows in document order. While an input method is
 * composing, the arrows are left to it, as they may be choosing among its candidates.
 */
function moveByArrows(event: KeyboardEvent<HTMLElement>): void {
  if ((event.key !== "ArrowDown" && event.key !== "ArrowUp") || isComposingKey(event)) return;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("input, [role=option]")];
  // Beyond either end there is no element, so the focus stays where it is instead of wrapping
  // round. From an element that isn't a stop, indexOf gives -1: down leads to index 0, the first
  // stop, and up to -2, which is nothing.
  stops[stops.indexOf(event.target as HTMLElement) + (event.key === "ArrowDown" ? 1 : -1)]?.focus();
}
