import { ancestorsOf, closestShown, holds } from "#shared/shownTree.page.ts";
import { centreOf } from "./centreOf.page.ts";
import { BOX, drawnPartOf, INTERACTIVE, OPENS_LIST } from "./controlsOnPage.page.ts";
import type { Point } from "./pageAnswers.ts";
import { refusal } from "./refusal.page.ts";

/** Where in a box to try, as shares of its width and height. */
const SHARES = [0.5, 0.15, 0.85];
/** It opens a list. Many libraries say so only by a field into which nobody can type. */
const CHOICE = `:is(${OPENS_LIST}, [readonly])`;
/** Pages draw their own boxes and choices, and lay the real input over them, where the pointer still finds it. */
export const OFTEN_UNSEEN = `input:is(${BOX}, ${CHOICE}):not([aria-hidden=true])`;

/**
 * Where people click for it. Many pages draw their own boxes and leave the real ones without a size: there it is the label, or
 * what is drawn right behind such a box, or else around it, where no other control is. A choice is first what is around it:
 * its label may only name it, and behind it may be a cross that empties it.
 */
export function shownPartOf(element: Element): Element {
  if (!element.matches(`input, ${BOX}`)) return element;
  const drawn = drawnPartOf(element);
  if (drawn !== element) return drawn ?? element;
  // Some choices show what is chosen in a field that lets the pointer through to the box around it.
  const isThrough = element.matches("input[readonly]") && getComputedStyle(element).pointerEvents === "none";
  // TDesign's choice of several has a plain one, without a width.
  const isUnseen = element.matches(`${OFTEN_UNSEEN}, input[type=text]`) && !hasSize(element);
  if (!isThrough && !isUnseen) return element;
  const { labels, parentElement: around, nextElementSibling: behind } = element as HTMLInputElement;
  const holdsOnlyThis = (box?: Element | null) => box?.querySelectorAll(INTERACTIVE).length === 1;
  if (element.matches(BOX)) return labels?.[0] ?? ((holdsOnlyThis(around) && (behind ?? around)) || element);
  // The next box may be as small as the field. Beside what is chosen there may be crosses that take it out.
  const box = ancestorsOf(element).find(hasSize);
  return (holdsOnlyThis(box) ? box : labels?.[0]) ?? element;
}

export function hasSize(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  const { offsetWidth, offsetHeight } = element as HTMLElement;
  return Math.min(width, height, offsetWidth, offsetHeight) > 1;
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
  const shown = shownPartOf(element);
  const words = document.createRange();
  if (shown !== element) words.selectNodeContents(shown);
  const points = [...shown.getClientRects(), ...words.getClientRects()].flatMap(({ left, top, width, height }) =>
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

/** A styled checkbox lies under its label, which passes the click on, but for that on a link or another field in it. */
export function reaches(hit: EventTarget | null, element: Element): boolean {
  if (!(hit instanceof Element)) return false;
  const shown = shownPartOf(element);
  return (
    holds(shown.matches("label") ? element : shown, hit) ||
    // Through the field, where buttons stand beside it.
    (element.matches("input[readonly]") && hit === element.parentElement) ||
    isDrawnFor(element, hit) ||
    (closestShown(hit, "label, a[href], button, input, select, textarea") as HTMLLabelElement | null)?.control ===
      element
  );
}

/** Libraries draw a box right behind the real one, and the text of a choice beside its field or the box around that. */
function isDrawnFor(field: Element, hit: Element): boolean {
  if (!field.matches(OFTEN_UNSEEN) || showsItself(field as HTMLInputElement)) return false;
  const { parentElement: around } = field;
  if (field.matches(BOX)) return field.nextElementSibling?.contains(hit) === true;
  const box = around?.textContent.trim() ? around : around?.parentElement;
  const isText = box?.contains(hit) === true && hit.textContent.trim() !== "";
  // What is around both is no other control.
  return isText && hit.closest(INTERACTIVE)?.contains(field) !== false && !staysOver(hit, field);
}

/** As a table's column that stays in place while the others are scrolled under it. */
function staysOver(hit: Element, element: Element): boolean {
  let box: Element | null = hit;
  while (box && !box.contains(element) && getComputedStyle(box).position !== "sticky") box = box.parentElement;
  return box?.contains(element) === false;
}

/** Then whatever covers it doesn't belong to it. */
function showsItself(field: HTMLInputElement): boolean {
  if (!field.checkVisibility({ opacityProperty: true })) return false;
  return Boolean(field.value || field.placeholder) || getComputedStyle(field).borderStyle !== "none";
}
