import { type CollisionDetection, closestCenter } from "@dnd-kit/core";
import { dragItemOf } from "./DragItem.ts";

/** For one drag: it remembers which way a dragged tag last moved. */
export function createDropTargetFinder(tagWidthOf: (groupKey: string) => number): CollisionDetection {
  let last: { left: number; movesLeft: boolean } | undefined;

  return (drag) => {
    const { active, collisionRect, droppableRects } = drag;
    const dragged = dragItemOf(active);
    if (!dragged) return [];
    const candidates = drag.droppableContainers.filter((container) => dragItemOf(container)?.zone === dragged.zone);
    const home = droppableRects.get(active.id);
    if (dragged.kind === "tab" || !home) {
      // Of two that are equally near, the first wins.
      const droppableContainers = candidates.toSorted(
        (a, b) => Number(b.id === active.id) - Number(a.id === active.id),
      );
      return closestCenter({ ...drag, droppableContainers });
    }

    const { left } = collisionRect;
    const movesLeft = last?.left === left ? last.movesLeft : left < (last ?? home).left;
    last = { left, movesLeft };
    const leadingEdge = movesLeft ? left : left + tagWidthOf(dragged.id);
    // What is measured is a group's whole section, which begins with its tag.
    const tags = candidates
      .flatMap((container) => {
        const [section, group] = [droppableRects.get(container.id), dragItemOf(container)];
        return section && group ? { container, centre: section.left + tagWidthOf(group.id) / 2 } : [];
      })
      .sort((a, b) => a.centre - b.centre);
    const passed = tags.filter(({ container, centre }) => container.id !== active.id && centre <= leadingEdge).length;
    // With that many tags to its left, the dragged one takes the place of the tag that has so many now.
    const target = tags[passed]?.container;
    return target ? [{ id: target.id, data: { droppableContainer: target } }] : [];
  };
}
