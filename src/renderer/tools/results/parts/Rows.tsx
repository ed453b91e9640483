import type { ReactNode } from "react";
import { cn } from "../../../ui-kit/cn.ts";

interface RowsProps<Item> {
  items: readonly Item[];
  label?: string;
  /** "lines" puts a line between the rows, "tree" hangs them on one. */
  look?: keyof typeof LOOKS;
  children(item: Item, index: number): ReactNode;
}

const LOOKS = {
  lines: "divide-y divide-border *:py-2.5 *:first:pt-0 *:last:pb-0",
  tree: "ml-1 space-y-1 border-border border-l pl-3",
  chips: "flex flex-wrap gap-1.5 *:rounded-sm *:bg-gray-100 *:px-1.5 *:py-0.5 *:text-xs",
};

/** A list out of a result. Its items have no ids, and never change places. */
export function Rows<Item>({ items, label, look = "lines", children }: RowsProps<Item>) {
  if (items.length === 0) return null;
  return (
    <ul aria-label={label} className={cn("wrap-anywhere", LOOKS[look])}>
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
        <li key={index}>{children(item, index)}</li>
      ))}
    </ul>
  );
}
