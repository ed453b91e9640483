import { useSortable } from "@dnd-kit/sortable";
import { CSS } from "@dnd-kit/utilities";
import { type DragItem, dragItemName } from "./DragItem.ts";

/** Makes a tab or a group's section draggable by whatever gets the `listeners`. */
export function useStripItem(item: DragItem) {
  const { setNodeRef, listeners, transform, transition, isDragging, active } = useSortable({
    id: dragItemName(item),
    data: item,
  });
  const style = { transform: CSS.Translate.toString(transform), transition, zIndex: isDragging ? 1 : undefined };
  return { ref: setNodeRef, listeners, style, isDragging, isAnyDragging: active !== null };
}
