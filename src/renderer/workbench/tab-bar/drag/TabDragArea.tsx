/*
 * Runs the dragging of tabs and group tags and turns a drop into one reorder call on the store.
 * `start` freezes the layout together with a new target finder and the strip's bounds; until the
 * drag ends, the children draw that frozen layout and the finder picks the target. `drop` then
 * checks the frozen order against the live one, since tabs may have gone meanwhile.
 */
import {
  type CollisionDetection,
  DndContext,
  type DndContextProps,
  type DragEndEvent,
  type DragStartEvent,
  MeasuringStrategy,
  type Modifier,
  PointerSensor,
} from "@dnd-kit/core";
import { restrictToHorizontalAxis, restrictToParentElement } from "@dnd-kit/modifiers";
import { type ReactNode, type RefObject, useState } from "react";
import { createPortal } from "react-dom";
import { workspaceTabs } from "../../tabs/useWorkspaceTabsStore.ts";
import type { PaddedStripLayout } from "../fit/layOutTabStrip.ts";
import { createDropTargetFinder } from "./createDropTargetFinder.ts";
import { dragItemOf, idsInZone } from "./DragItem.ts";

interface TabDragAreaProps {
  strip: RefObject<HTMLElement | null>;
  layout: PaddedStripLayout;
  tagWidthOf(groupKey: string): number;
  /** During a drag it is given the layout of the drag's start, so that nothing is fitted anew under the pointer. */
  children(layout: PaddedStripLayout): ReactNode;
}

interface Drag {
  frozen: PaddedStripLayout;
  findTarget: CollisionDetection;
  stripBounds: DOMRect;
}

const keepPinnedInTheirArea: Modifier = (move) =>
  dragItemOf(move.active)?.zone === "pinned" ? restrictToParentElement(move) : move.transform;
const silent = () => undefined;

/**
 * A press has to move 4 px before it becomes a drag, so a plain click still activates the tab.
 */
const DRAG_RULES: DndContextProps = {
  sensors: [{ sensor: PointerSensor, options: { activationConstraint: { distance: 4 } } }],
  modifiers: [keepPinnedInTheirArea, restrictToHorizontalAxis],
  measuring: { droppable: { strategy: MeasuringStrategy.Always } },
  autoScroll: false,
  // The library would read out ids, in English.
  accessibility: {
    announcements: { onDragStart: silent, onDragOver: silent, onDragEnd: silent, onDragCancel: silent },
  },
};

export function TabDragArea({ strip, layout, tagWidthOf, children }: TabDragAreaProps) {
  const [drag, setDrag] = useState<Drag>();

  function start({ active }: DragStartEvent) {
    const item = dragItemOf(active);
    // A refused drag leaves `drag` unset, so `noTarget` stays in force and `drop` returns early.
    if (!item || !strip.current || !idsInZone(layout.main, item.zone).includes(item.id)) return;
    setDrag({
      frozen: layout,
      findTarget: createDropTargetFinder(tagWidthOf),
      stripBounds: strip.current.getBoundingClientRect(),
    });
  }

  function drop({ active, collisions }: DragEndEvent) {
    // This doesn't change the `drag` of the current render, which is still read below.
    setDrag(undefined);
    // Not `over`, which is a step behind when the button is let go in mid-move.
    const [item, target] = [dragItemOf(active), dragItemOf(collisions?.[0]?.data?.droppableContainer)];
    if (!drag || !item || item.zone !== target?.zone || item.id === target.id) return;
    const [order, orderNow] = [idsInZone(drag.frozen.main, item.zone), idsInZone(layout.main, item.zone)];
    // A tab closed during the drag is still in the frozen order but not in the live one; then
    // nothing is moved.
    if (![item, target].every(({ id }) => order.includes(id) && orderNow.includes(id))) return;
    const reorder = item.kind === "group" ? workspaceTabs().reorderGroups : workspaceTabs().reorderTabs;
    // With a, b, c shown, dropping a on c compares 0 with 2 and gives "after"; dropping c on a
    // gives "before".
    reorder(item.id, target.id, order.indexOf(item.id) < order.indexOf(target.id) ? "after" : "before");
  }

  return (
    <DndContext
      {...DRAG_RULES}
      collisionDetection={drag?.findTarget ?? noTarget}
      onDragStart={start}
      onDragEnd={drop}
      onDragCancel={() => setDrag(undefined)}
    >
      {children(drag?.frozen ?? layout)}
      {drag && <Shield under={drag.stripBounds} />}
    </DndContext>
  );
}

const noTarget: CollisionDetection = () => [];

/** An embedded page would swallow the pointer's events, and with them the end of the drag. */
function Shield({ under: { bottom, left, width } }: { under: DOMRect }) {
  // In the body, no transformed ancestor can shift this fixed element. It covers what lies below
  // the strip, at the strip's width.
  return createPortal(<div className="fixed bottom-0 z-mask" style={{ top: bottom, left, width }} />, document.body);
}
