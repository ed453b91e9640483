import { centreOf } from "./centreOf.page.ts";
import { controlsOnPage, isEditor } from "./controlsOnPage.page.ts";
import { nameOf } from "./elementNames.page.ts";
import { stateOf } from "./elementState.page.ts";
import { ROLES_WITHOUT_TEXT, shownTextOf } from "./fieldValues.page.ts";
import { ELEMENT_INDEX_ATTRIBUTE, type PageSnapshot } from "./pageScriptTerms.ts";
import { filledTexts } from "./rewrittenFields.page.ts";
import { Sight } from "./Sight.page.ts";
import { screensLeft } from "./scrolling.page.ts";

const MAX_ELEMENTS = 300;
const MAX_NAME_LENGTH = 120;
const SUBMITS = 'button:not([type="button" i], [type="reset" i]), input[type="submit" i]';
const BUTTONS = 'button, input:is([type="submit" i], [type="button" i], [type="reset" i], [type="image" i])';
const ROLE_BY_TAG: Record<string, string> = { a: "link", input: "textbox", textarea: "textbox", select: "combobox" };

/** Marks what a user could click on the screen now, so that later actions can name it by its index. */
export default function snapshotClickableElements(): PageSnapshot {
  for (const element of document.querySelectorAll(`[${ELEMENT_INDEX_ATTRIBUTE}]`)) {
    element.removeAttribute(ELEMENT_INDEX_ATTRIBUTE);
  }
  const visible = controlsOnPage().filter(isOnScreen).slice(0, MAX_ELEMENTS);
  const sight = new Sight(visible);
  for (const [field, known] of filledTexts()) {
    // Whoever acts on this look has read what was told before it.
    known.toldIn = undefined;
    if (visible.includes(field)) known.text = shownTextOf(field);
  }
  const elements = sight.elements.map(({ element, row }, index) => ({
    index,
    role: roleOf(element),
    name: nameOf(element).slice(0, MAX_NAME_LENGTH),
    ...stateOf(element, nameOf(element)),
    ...centreOf(element.getBoundingClientRect()),
    ...(row.told && { row: row.told }),
    ...formOf(element),
  }));
  // Marked last: a write between two measurements could make the browser lay the page out again each time.
  for (const [index, element] of visible.entries()) element.setAttribute(ELEMENT_INDEX_ATTRIBUTE, String(index));
  const screensBelow = screensLeft(1);
  const keepsChanging = sight.tellRestless();
  return {
    url: location.href,
    title: document.title,
    elements,
    ...(screensBelow > 0 && { screensBelow }),
    ...(keepsChanging && { keepsChanging }),
  };
}

function isOnScreen(element: Element): boolean {
  const { width, height, top, right, bottom, left } = element.getBoundingClientRect();
  if (width <= 1 || height <= 1 || bottom <= 0 || right <= 0 || top >= innerHeight || left >= innerWidth) return false;
  const { display, visibility, opacity } = getComputedStyle(element);
  return display !== "none" && visibility !== "hidden" && Number(opacity || 1) !== 0;
}

function formOf(element: Element): { form?: number; submits?: number } {
  const isButton = element.matches(BUTTONS);
  if (!isButton && !isEditor(element) && !element.matches("input, textarea, select")) return {};
  const owner = (element as Partial<HTMLInputElement>).form ?? element.closest("form");
  if (!owner) return {};
  const place = [...document.forms].indexOf(owner);
  if (!isButton) return { form: place };
  return element === [...owner.elements].find((it) => it.matches(SUBMITS)) ? { submits: place } : {};
}

function roleOf(element: Element): string {
  const tag = element.tagName.toLowerCase();
  const { type = "" } = element as Partial<HTMLInputElement>;
  return (
    element.getAttribute("role") ||
    ROLES_WITHOUT_TEXT[type] ||
    ROLE_BY_TAG[tag] ||
    (isEditor(element) ? "textbox" : tag)
  );
}
