/*
 * Lays out the strip above a log table: a search box, the caller's own controls, and a row of
 * buttons of which one is marked as chosen. No state is kept here, so the caller must store what
 * the callbacks report and pass it back.
 */
import type { ReactNode } from "react";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";

interface LogToolbarProps {
  placeholder: string;
  search: string;
  onSearch(text: string): void;
  /** The last one stands at the right end. */
  children: ReactNode;
}

export function LogToolbar({ placeholder, search, onSearch, children }: LogToolbarProps) {
  return (
    <div className="flex items-center gap-1 border-border border-b px-6 py-3 *:last:ml-auto">
      <div className="mr-2 w-56">
        <SearchInput placeholder={placeholder} value={search} onChange={onSearch} />
      </div>
      {children}
    </div>
  );
}

interface ChoiceButtonsProps<Value extends string> {
  /** By value. */
  labels: Record<Value, string>;
  chosen: Value;
  /**
   * `NoInfer` leaves `labels` and `chosen` to settle the type, so a callback can't widen it.
   */
  onChoose(value: NoInfer<Value>): void;
}

export function ChoiceButtons<Value extends string>({ labels, chosen, onChoose }: ChoiceButtonsProps<Value>) {
  // The buttons stand in the order in which the labels are written.
  return (Object.keys(labels) as Value[]).map((value) => (
    <Button
      key={value}
      size="sm"
      variant={value === chosen ? "secondary" : "ghost"}
      aria-pressed={value === chosen}
      onClick={() => onChoose(value)}
    >
      {labels[value]}
    </Button>
  ));
}
