import { horizontalListSortingStrategy, SortableContext } from "@dnd-kit/sortable";
import { type ReactNode, useMemo } from "react";
import { type DragItem, dragItemName } from "./DragItem.ts";

/** Items that make room for each other while one of them is dragged. */
export function DragZone({ kind, ids, children }: { kind: DragItem["kind"]; ids: string[]; children: ReactNode }) {
  // A new list would draw every item again. No id holds a line feed.
  const joined = ids.map((id) => dragItemName({ kind, id })).join("\n");
  const items = useMemo(() => joined.split("\n"), [joined]);
  return (
    <SortableContext items={items} strategy={horizontalListSortingStrategy}>
      {children}
    </SortableContext>
  );
}
