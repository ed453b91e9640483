import { closestShown, parentOf } from "#shared/shownTree.page.ts";
import { centreOf, innermostAt, shownPartOf } from "./aiming.page.ts";
import { controlsOnPage, dialogInFront, KEPT_FROM_USE, MODAL } from "./controlsOnPage.page.ts";
import type { Screen } from "./pageAnswers.ts";
import { focusedElement } from "./whoTyped.page.ts";

type Direction = 1 | -1;

const CUTTING = Symbol.for("korvane.cuttingBoxes");
const SCREEN = Symbol.for("korvane.screen");
const WHEEL_BOXES = Symbol.for("korvane.wheelBoxes");

/** What is on show of a frame, which may be taller than the window of the page around it. */
export const noteScreen = (screen: Screen | undefined) => Reflect.set(document, SCREEN, screen);

export function screenNow(): Screen {
  const { top, bottom }: Screen = Reflect.get(document, SCREEN) ?? { top: 0, bottom: innerHeight };
  return { top: Math.max(top, 0), bottom: Math.min(bottom, innerHeight) };
}

export const middleOfWindow = () => innermostAt({ x: innerWidth / 2, y: innerHeight / 2 });

/** The list that has the focus, or the dialog in front, unless it leaves the page to be used, as a calendar beside its field. */
function boxInFront(): Element | null | undefined {
  const dialog = dialogInFront();
  const isAlone = dialog?.matches(MODAL) || closestShown(middleOfWindow(), KEPT_FROM_USE);
  return closestShown(focusedElement(), "[role=listbox]") ?? (isAlone ? dialog : undefined);
}

/** Within that box, and within the window. */
function middles(): (Element | null)[] {
  const box = boxInFront();
  return [box ? innermostAt(centreOf(box.getBoundingClientRect())) : null, middleOfWindow()];
}

/** Around those, and around what lies beside the window. Nothing, where there are none. */
export function findCuttingBoxes(): Element[] | undefined {
  const beside = controlsOnPage().filter((it) => liesBeside(shownPartOf(it).getBoundingClientRect()));
  const boxes = new Set<Element>();
  for (const inner of [...middles(), ...beside]) {
    for (let box = inner; box && box !== document.body && !boxes.has(box); box = parentOf(box)) {
      const isFull = box.scrollHeight > box.clientHeight || box.scrollWidth > box.clientWidth;
      if (isFull && getComputedStyle(box).overflow.includes("hidden")) boxes.add(box);
    }
  }
  Reflect.set(document, CUTTING, [...boxes]);
  Reflect.deleteProperty(document, WHEEL_BOXES);
  return boxes.size > 0 ? [...boxes] : undefined;
}

/** Of those that were found last. */
export function noteWheelBoxes(indexes: number[]): void {
  const boxes: Element[] = Reflect.get(document, CUTTING) ?? [];
  Reflect.set(document, WHEEL_BOXES, new WeakSet(indexes.flatMap((index) => boxes[index] ?? [])));
}

const isWheelBox = (box: Element): boolean => Reflect.get(document, WHEEL_BOXES)?.has(box) === true;

/** The page may cut off the rows' ends in a box of their own. */
const isInWheelBox = (box: Element | null): boolean => box !== null && (isWheelBox(box) || isInWheelBox(parentOf(box)));

/** How far the page goes on there, in screens. */
export const screensLeft = (direction: Direction) => screensLeftIn(scrollerFor(direction), direction);

/** Whether anything has moved. Instant even where the page asks for smooth scrolling: the next snapshot measures it. */
export function scrollByScreen(direction: Direction): boolean {
  const scroller = scrollerFor(direction);
  const before = scroller.scrollTop;
  // What stood at the edge stays in view, as with the keyboard's page keys: a bar of the page may cover that strip.
  scroller.scrollBy({ top: direction * scroller.clientHeight * 0.875, behavior: "instant" });
  return scroller.scrollTop !== before;
}

type Span = Pick<DOMRect, "left" | "right">;

export const liesBeside = ({ left, right }: Span) => right <= 0 || left >= innerWidth;

/** By a click, which scrolls there. Not a drawer that is closed, nor what is only for screen readers. */
export function canComeIn(element: Element | null, { left, right }: Span): boolean {
  // Many tables have their head in a box of its own, which the page moves along.
  const isHead = closestShown(element, "th, [role=columnheader]") !== null;
  for (let box = element; box; box = parentOf(box)) {
    const { overflowX, position, direction } = getComputedStyle(box);
    const view = box.getBoundingClientRect();
    if (overflowX !== "visible" && (left >= view.right || right <= view.left)) {
      const isBeforeStart = direction === "ltr" && right <= view.left - box.scrollLeft;
      if (!(/auto|scroll/.test(overflowX) || isHead || isInWheelBox(box)) || isBeforeStart) return false;
      // It comes to where the box is.
      ({ left, right } = view);
    }
    if (position === "fixed") return !liesBeside({ left, right });
  }
  return right > -scrollX;
}

/**
 * Of all that moves the first of those middles, the outermost that can go on. Many shops keep the page still and scroll a box
 * in it, but a long text in a form mustn't hold that up.
 */
function scrollerFor(direction: Direction): Element {
  const { body, documentElement: root } = document;
  const page = document.scrollingElement ?? root;
  // The window takes over how the body scrolls, unless the root has a way of its own.
  const end = getComputedStyle(root).overflowY === "visible" ? body : root;
  const inFront = boxInFront();
  let found: Element | undefined;
  // A calendar that is open may lie over the middle.
  for (const inner of [...middles(), ...document.elementsFromPoint(innerWidth / 2, innerHeight / 2)]) {
    for (let box = inner; box && box !== end; box = parentOf(box)) {
      const { overflowY, position } = getComputedStyle(box);
      if ((/auto|scroll/.test(overflowY) || isWheelBox(box)) && screensLeftIn(box, direction) > 0) found = box;
      // A dialog stays where it is when the page behind it moves.
      if (found && (position === "fixed" || box === inFront)) return found;
    }
    if (found) break;
  }
  return found && screensLeftIn(page, direction) === 0 ? found : page;
}

function screensLeftIn(scroller: Element, direction: Direction): number {
  const { scrollTop, scrollHeight, clientHeight } = scroller;
  const most = scrollHeight - clientHeight;
  // Many chats count from their end, upwards below zero.
  const above = getComputedStyle(scroller).flexDirection === "column-reverse" ? most + scrollTop : scrollTop;
  return Math.max(0, Math.round(((direction > 0 ? most - above : above) / clientHeight) * 10) / 10);
}
