import { ROWS } from "#shared/cellsByRow.page.ts";
import { closestShown, findAll, holdersOf } from "#shared/shownTree.page.ts";
import { FRAME } from "./pageScriptTerms.ts";
import { focusedElement } from "./whoTyped.page.ts";

const ROLES = ["button", "link", "checkbox", "menuitem", "radio", "tab", "switch", "combobox", "option"];
const HAS_ROLE = `:is(${ROLES.map((role) => `[role="${role}"]`)})`;
/** A part of another one may say that it is none itself, as the link in a tab. */
const MERE_PART = `${HAS_ROLE} :is([role=presentation], [role=none])`;
export const INTERACTIVE = `:is(a, button, input:not([type="hidden"]), select, textarea, ${HAS_ROLE}):not(${MERE_PART})`;
/** Of lists that a page draws itself. The roles of their options may stand in a copy for screen readers. */
const DRAWN_OPTIONS =
  "[role=menuitemcheckbox], [role=listitem][tabindex], div:is([aria-selected], [aria-disabled]):not([role], :has(a, button, input, select, textarea, [role]))";
const CONTROLS = `${INTERACTIVE}, ${DRAWN_OPTIONS}, ${FRAME}`;
const FOCUSABLE = "[tabindex]:not([role])";
export const BOX = "[type=checkbox], [type=radio]";
/** As libraries call what they draw for one that they hide. */
const DRAWN_BOX = "[class*=check i], [class*=radio i], [class*=switch i]";
/** They may save at once what is ticked. */
export const TICKED = `${BOX}, [aria-checked]`;
export const OPTION = "[role=option], [role=menuitemcheckbox], div[aria-selected]:not([role])";
const CHOICES = `${TICKED}, ${OPTION}, select`;
export const DIALOG = "dialog, [role=dialog], [role=alertdialog]";
/** Also a small one beside the button that asks. */
export const OVERLAY = `${DIALOG}, [role=tooltip]`;
/** It says that nothing else can be used. Others hide all else from screen readers. */
export const MODAL = "dialog:modal, [aria-modal=true]";
export const KEPT_FROM_USE = "[aria-hidden=true], [inert]";
/** Of a menu or a choice. */
export const OPENS_LIST = ":is([role=combobox], [aria-haspopup=true], [aria-haspopup=menu], [aria-haspopup=listbox])";

/** What a user could click or fill in, on screen or further up and down. */
export function controlsOnPage(): Element[] {
  return findAll(`${CONTROLS}, ${FOCUSABLE}, body, [contenteditable]`).filter(
    (element) => (element.matches(CONTROLS) || isEditor(element) || isWhole(element)) && isDrawn(element),
  );
}

/** Also a hidden box, if the page draws another for it. */
export const isDrawn = (control: Element) =>
  control.checkVisibility() || partsOf(control).some((it) => it.checkVisibility());

/**
 * Where people press a control, in that order: itself, a box's labels and, unless it shows itself, what is drawn right behind
 * such a box or around it, where no other control is. A choice's label comes last: it may only name it, and behind it may be a
 * cross that empties it.
 */
export function partsOf(control: Element): Element[] {
  if (!control.matches("input:not([aria-hidden=true])")) return [control];
  const { labels, parentElement: around, nextElementSibling: behind } = control as HTMLInputElement;
  const isBox = control.matches(BOX);
  const own = [control, ...(isBox ? (labels ?? []) : [])];
  if (!control.checkVisibility()) {
    return isBox && behind?.matches(DRAWN_BOX) && !behind.closest(INTERACTIVE) ? [...own, behind] : own;
  }
  if (showsItself(control as HTMLInputElement)) return own;
  const isOther = (it: Element) => it.matches(INTERACTIVE) && !it.contains(control) && it.checkVisibility();
  // In a row, the next cell may lie over it.
  const drawn = (isBox ? [behind ?? around] : [around, around?.parentElement]).flatMap((it) =>
    !it || it.matches(ROWS) || [it, ...it.querySelectorAll(INTERACTIVE)].some(isOther) ? [] : it,
  );
  return [...own, ...drawn, ...(isBox ? [] : (labels ?? []))];
}

/** Then whatever lies over it doesn't belong to it. */
export function showsItself(control: HTMLInputElement): boolean {
  const { borderStyle, pointerEvents } = getComputedStyle(control);
  const isBlank = !(control.matches(BOX) || control.value || control.placeholder || borderStyle !== "none");
  return !isBlank && pointerEvents !== "none" && hasSize(control) && control.checkVisibility({ opacityProperty: true });
}

export function hasSize(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  const { offsetWidth, offsetHeight } = element as HTMLElement;
  return Math.min(width, height, offsetWidth, offsetHeight) > 1;
}

/**
 * A component that is itself the control. Those of Fluent and Material tell only screen readers which one: a form knows it, the
 * pointer becomes a hand there, or it has mere words, as a tab. Many others take the focus only to be scrolled.
 */
const isWhole = (it: Element) =>
  it.matches(FOCUSABLE) &&
  it.shadowRoot?.querySelector(INTERACTIVE) === null &&
  !it.querySelector(INTERACTIVE) &&
  (Reflect.get(it.constructor, "formAssociated") === true ||
    hasHand(it) ||
    (it.childElementCount === 0 && it.textContent.trim() !== ""));

/**
 * What a page lets people press without saying so, as the days of a calendar or a row that opens: there the pointer becomes a
 * hand. Of a row, its first text, unless that is a link.
 */
export function showsHand(element: Element): boolean {
  const { parentElement: around, previousElementSibling: box } = element;
  if (!around || !hasHand(element) || (box && partsOf(box).includes(element))) return false;
  const isPlain = (it: Element) =>
    !it.querySelector(CONTROLS) &&
    !it.shadowRoot &&
    !closestShown(it, `${CONTROLS}, label`) &&
    it.textContent.trim() !== "";
  const first = around.matches(ROWS) && [...around.children].find((it) => isPlain(it) || it.querySelector("a[href]"));
  // Many a row has its hand on each cell. So has a week of a calendar, but no word.
  const isRow = first && hasHand(first) && (hasHand(around) || /\p{L}/u.test(around.textContent));
  const isLeftOut = isRow ? first !== element : hasHand(around) || element.matches(ROWS);
  return !isLeftOut && isPlain(element);
}

const hasHand = (element: Element) => getComputedStyle(element).cursor === "pointer";

/**
 * The dialog that has the focus, or else says that nothing else can be used: some leave the focus behind. While a list is open,
 * it is the one in which that was opened.
 */
export function dialogInFront(opener = openerOfList()): Element | undefined {
  const dialog = closestShown(opener ?? focusedElement(), DIALOG) ?? undefined;
  const isOpen = (it: Element) => it.checkVisibility({ visibilityProperty: true });
  return opener ? dialog : (dialog ?? findAll(MODAL).findLast(isOpen));
}

/** Of the list that is open. */
export function openerOfList(): Element | undefined {
  // Not an entry that opens a further list. Some keep theirs, marked as open, once all are closed.
  return findAll(`${OPENS_LIST}:not([role=menuitem])[aria-expanded=true]`)[0];
}

/** Something is ticked or chosen there. Some menus have options, too, and their "Delete" chooses nothing. */
export const isChoice = (it: Element) =>
  it.matches(CHOICES) && !(it.role === "option" && openerOfList()?.ariaHasPopup === "menu");

/** And can't be used before that closes. What comes after it, such as its own lists, lies over it. */
export const isBehind = (element: Element, dialog: Element | undefined) =>
  dialog !== undefined &&
  comesBefore(element, dialog) &&
  (dialog.matches(MODAL) || closestShown(element, KEPT_FROM_USE) !== null);

/** In the source. Either may stand in a component. */
function comesBefore(element: Element, other: Element): boolean {
  const others = holdersOf(other);
  const pairs = holdersOf(element).map((it, level) => [it, others[level]] as const);
  const [own, its] = pairs.find(([it, beside]) => it !== beside) ?? [];
  return own && its ? (own.compareDocumentPosition(its) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0 : false;
}

/** What a click there uses, such as the button around an icon. */
export const controlOf = (element: Element) => closestShown(element, INTERACTIVE) ?? element;

/** A field for a text with paragraphs, as a whole. It may be all of a frame. A page that can be edited everywhere is none. */
export function isEditor(element: Element): element is HTMLElement {
  if (!(element instanceof HTMLElement && element.isContentEditable)) return false;
  return element === document.body ? parent !== window : !element.parentElement?.isContentEditable;
}
