import { ROWS } from "#shared/cellsByRow.page.ts";
import { closestShown, findAll, holdersOf } from "#shared/shownTree.page.ts";
import { FRAME } from "./pageScriptTerms.ts";
import { focusedElement } from "./whoTyped.page.ts";

const ROLES = ["button", "link", "checkbox", "menuitem", "radio", "tab", "switch", "combobox", "option"];
export const INTERACTIVE = `a, button, input:not([type="hidden"]), select, textarea, ${ROLES.map((role) => `[role="${role}"]`)}`;
/** Of lists that a page draws itself. The roles of their options may stand in a copy for screen readers. */
const DRAWN_OPTIONS =
  "[role=menuitemcheckbox], [role=listitem][tabindex], div:is([aria-selected], [aria-disabled]):not([role], :has(a, button, input, select, textarea, [role]))";
const CONTROLS = `${INTERACTIVE}, ${DRAWN_OPTIONS}, ${FRAME}`;
const FOCUSABLE = "[tabindex]:not([role])";
export const BOX = "[type=checkbox], [type=radio]";
/** They may save at once what is ticked. */
const TICKED = `${BOX}, [aria-checked]`;
export const OPTION = "[role=option], [role=menuitemcheckbox], div[aria-selected]:not([role])";
export const CHOICES = `${TICKED}, ${OPTION}, select`;
/** What says of itself that it is for searching, shows another page, or only opens a part of this. In a form, "Next" may send that. */
export const SEARCHES = "[type=search], [role=searchbox], search *, [role=search] *";
export const LEADS_ON = ":is(nav, [role=navigation]) :not(form *)";
/** As component libraries call the box below a list with the numbers of its pages. */
export const PAGES = "[class*=paginat i] :not(form *)";
export const OPENS_PART = `[aria-haspopup]:not([aria-haspopup=false]), [aria-expanded]:not(${TICKED}), summary, summary :not(${INTERACTIVE})`;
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
    (element) => (element.matches(CONTROLS) || isEditor(element) || isWhole(element)) && drawnPartOf(element),
  );
}

/**
 * What is on show of it: itself, unless it is hidden. Many a switch made by CSS alone is drawn in its label. Layui hides the real
 * boxes and draws its own right behind them.
 */
export function drawnPartOf(element: Element): Element | undefined {
  const isBox = element.matches(BOX);
  if (element.checkVisibility({ visibilityProperty: isBox })) return element;
  if (!isBox) return undefined;
  const { labels, nextElementSibling: behind } = element as HTMLInputElement;
  const drawn = labels?.[0] ?? (behind?.matches("[class*=layui-form-]") ? behind : undefined);
  return drawn?.checkVisibility() ? drawn : undefined;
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
  if (!around || !hasHand(element) || (box && drawnPartOf(box) === element)) return false;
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
