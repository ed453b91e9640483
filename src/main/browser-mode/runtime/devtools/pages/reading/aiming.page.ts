import { closestShown, holds } from "#shared/shownTree.page.ts";
import { hasSize, partsOf } from "./controlsOnPage.page.ts";
import type { Point } from "./pageAnswers.ts";
import { refusal } from "./refusal.page.ts";

/** Where in a box to try, as shares of its width and height. */
const SHARES = [0.5, 0.15, 0.85];

/** Its place: the first part that takes a press. */
export function shownPartOf(element: Element): Element {
  if (!element.matches("input")) return element;
  const isShown = (part: Element) => {
    const { right, bottom } = part.getBoundingClientRect();
    // To the left of the page or above it, where nobody can scroll, many pages hide the real box. What is drawn for it may have
    // been scrolled there within its own box.
    const isOnPage = part !== element || (right + scrollX > 0 && bottom + scrollY > 0);
    return isOnPage && hasSize(part) && getComputedStyle(part).pointerEvents !== "none";
  };
  // Most show themselves, and looking for labels takes time.
  return isShown(element) ? element : (partsOf(element).find(isShown) ?? element);
}

export function centreOf({ left, top, width, height }: DOMRect): Point {
  return { x: Math.round(left + width / 2), y: Math.round(top + height / 2) };
}

/** A point at which a click reaches the element. Fails where none does. */
export function aimAt(element: Element, index: number): Point {
  const shown = shownPartOf(element);
  const box = shown.getBoundingClientRect();
  if (box.width === 0 || box.height === 0) throw refusal(`elementIndex ${index} is not visible`);
  if (element.matches(":disabled")) throw refusal(`elementIndex ${index} is disabled`);
  const point = freePointOf(element);
  if (point) return point;
  const { x, y } = centreOf(box);
  const cover = document.elementFromPoint(x, y);
  if (element.ariaDisabled === "true") throw refusal(`elementIndex ${index} is disabled`);
  throw refusal(
    `elementIndex ${index} is ${cover ? `covered by another element (${cover.localName})` : "not visible"}`,
  );
}

/** A wrapped link has a box for each line. A label may have little room beside the link or field in it. */
export function freePointOf(element: Element): Point | undefined {
  const words = document.createRange();
  const boxes = partsOf(element).flatMap((part) => {
    if (part !== element) words.selectNodeContents(part);
    return [...part.getClientRects(), ...words.getClientRects()];
  });
  const points = boxes.flatMap(({ left, top, width, height }) =>
    SHARES.flatMap((down) =>
      SHARES.map((across) => ({ x: Math.round(left + width * across), y: Math.round(top + height * down) })),
    ),
  );
  return points.find((point) => reaches(innermostAt(point), element));
}

/** Also within a component. */
export function innermostAt(point: Point, root: Document | ShadowRoot = document): Element | null {
  const hit = root.elementFromPoint(point.x, point.y);
  if (!hit?.shadowRoot) return hit;
  if (hit.getRootNode() === root) return innermostAt(point, hit.shadowRoot);
  // One without anything there gives itself, and so does one whose own text is there.
  const text = [...hit.childNodes].find((it) => it instanceof Text && it.assignedSlot && it.data.trim());
  return (text as Text | undefined)?.assignedSlot ?? hit;
}

/** Where it hits a part of it, or the browser hands it on, as from a label to its box. */
export function reaches(hit: EventTarget | null, element: Element): boolean {
  if (!(hit instanceof Element)) return false;
  return (
    holds(element, hit) ||
    partsOf(element).some((part) => !part.matches("label") && holds(part, hit)) ||
    // Many a choice lets the pointer through its field to the box around it, where buttons may stand beside it.
    (element.matches("input[readonly]") && hit === element.parentElement) ||
    fieldOf(hit) === element ||
    fieldOf(element) === hit
  );
}

/** Not that of the label around a link or another field. */
const fieldOf = (element: Element) =>
  (closestShown(element, "label, a[href], button, input, select, textarea") as HTMLLabelElement | null)?.control;
