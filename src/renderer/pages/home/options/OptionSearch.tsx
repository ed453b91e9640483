/*
 * Draws the search box at the top of an options popup. The caller owns the text, and both typing
 * and clearing reach it through `onChange`.
 */
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useRef } from "react";
import { ClearButton } from "../../../ui-kit/picker/ClearButton.tsx";

interface OptionSearchProps {
  placeholder: string;
  /** Without it there is no such button. */
  clearLabel?: string;
  value: string;
  onChange(text: string): void;
}

export function OptionSearch({ placeholder, clearLabel, value, onChange }: OptionSearchProps) {
  const input = useRef<HTMLInputElement>(null);
  // The clear button is drawn only while there is text, so clearing removes the very button that
  // was clicked. Moving the focus to the input first keeps it in the box, where the user can go on
  // typing.
  function clear(): void {
    input.current?.focus();
    onChange("");
  }
  return (
    <div className="relative flex h-10 shrink-0 items-center border-border border-b">
      <MagnifyingGlassIcon aria-hidden size={16} className="pointer-events-none absolute left-3 text-gray-500" />
      <input
        ref={input}
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        className="size-full min-w-0 bg-transparent px-9 outline-none"
        onChange={(event) => onChange(event.target.value)}
      />
      {clearLabel && value && <ClearButton label={clearLabel} onClear={clear} />}
    </div>
  );
}
