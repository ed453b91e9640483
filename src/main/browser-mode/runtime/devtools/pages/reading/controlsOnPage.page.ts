import { ROWS } from "#shared/cellsByRow.page.ts";

const ROLES = ["button", "link", "checkbox", "menuitem", "radio", "tab", "switch", "combobox", "option"];
export const INTERACTIVE = `a, button, input:not([type="hidden"]), select, textarea, ${ROLES.map((role) => `[role="${role}"]`)}`;
/** Of lists that a page draws itself. The roles of their options may stand in a copy for screen readers. */
const DRAWN_OPTIONS =
  "[role=menuitemcheckbox], [role=listitem][tabindex], div:is([aria-selected], [aria-disabled]):not([role], :has(a, button, input, select, textarea, [role]))";
const CONTROLS = `${INTERACTIVE}, ${DRAWN_OPTIONS}`;
/** They may save at once what is ticked. */
const TICKED = "[type=checkbox], [type=radio], [aria-checked]";
export const CHOICES = `${TICKED}, [role=option], select`;
/** What says of itself that it is for searching, shows another page, or only opens a part of this. In a form, "Next" may send that. */
export const SEARCHES = "[type=search], [role=searchbox], search *, [role=search] *";
export const LEADS_ON = ":is(nav, [role=navigation]) :not(form *)";
export const OPENS_PART = `[aria-haspopup]:not([aria-haspopup=false]), [aria-expanded]:not(${TICKED}), summary, summary :not(${INTERACTIVE})`;
export const DIALOG = "dialog, [role=dialog], [role=alertdialog]";
/** It says that nothing else can be used. Others hide all else from screen readers. */
export const MODAL = "dialog:modal, [aria-modal=true]";
export const KEPT_FROM_USE = "[aria-hidden=true], [inert]";
/** Of a menu or a choice. */
export const OPENS_LIST = ":is([role=combobox], [aria-haspopup=true], [aria-haspopup=menu], [aria-haspopup=listbox])";

/** What a user could click or fill in, on screen or further up and down. */
export function controlsOnPage(): Element[] {
  const controls = [...document.querySelectorAll(`${CONTROLS}, body [contenteditable]`)];
  return controls.filter((element) => (element.matches(CONTROLS) || isEditor(element)) && element.checkVisibility());
}

/**
 * What a page lets people press without saying so, as the days of a calendar or a row that opens: there the pointer becomes a
 * hand. Of a row, its first text, unless that is a link.
 */
export function showsHand(element: Element): boolean {
  const { parentElement: around } = element;
  if (!around || !hasHand(element)) return false;
  const isPlain = (it: Element) =>
    !it.querySelector(CONTROLS) && !it.closest(`${CONTROLS}, label`) && it.textContent.trim() !== "";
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
export function dialogInFront(): Element | undefined {
  const opener = document.querySelector(`${OPENS_LIST}[aria-expanded=true]`);
  const dialog = (opener ?? document.activeElement)?.closest(DIALOG) ?? undefined;
  const isOpen = (it: Element) => it.checkVisibility({ visibilityProperty: true });
  return opener ? dialog : (dialog ?? [...document.querySelectorAll(MODAL)].findLast(isOpen));
}

/** And can't be used before that closes. What comes after it, such as its own lists, lies over it. */
export const isBehind = (element: Element, dialog: Element | undefined) =>
  dialog !== undefined &&
  (element.compareDocumentPosition(dialog) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0 &&
  (dialog.matches(MODAL) || element.closest(KEPT_FROM_USE) !== null);

/** What a click there uses, such as the button around an icon. */
export const controlOf = (element: Element) => element.closest(INTERACTIVE) ?? element;

/** A field for a text with paragraphs, as a whole. A page that can be edited everywhere is none. */
export function isEditor(element: Element): element is HTMLElement {
  return element instanceof HTMLElement && element.isContentEditable && !element.parentElement?.isContentEditable;
}
