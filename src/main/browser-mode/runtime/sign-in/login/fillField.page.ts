import type { FieldFill } from "./FieldFill.ts";

const OTHER_EXTENSIONS_FORMS = "#seller-sprite-extension-app, .ext-sign-in-container";

export default function fillField({ selectors, value, sendsKeyEvents, skipsFilledField }: FieldFill): boolean {
  const field = selectors.flatMap(matchesOf).find(isPagesOwnField);
  if (!field || !isShown(field) || (skipsFilledField && field.value.trim())) return false;
  // A page's framework replaces the element's own setter, and would take the value for one that it knows already.
  Reflect.set(Object.getPrototypeOf(field), "value", value, field);
  for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  for (const key of sendsKeyEvents ? value : "") {
    for (const type of ["keydown", "keyup"]) field.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true }));
  }
  return true;
}

function matchesOf(selector: string): Element[] {
  try {
    return [...document.querySelectorAll(selector)];
  } catch {
    return [];
  }
}

function isPagesOwnField(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  return isField && !element.closest(OTHER_EXTENSIONS_FORMS);
}

function isShown(field: Element): boolean {
  const { display, visibility } = getComputedStyle(field);
  const { width, height } = field.getBoundingClientRect();
  return display !== "none" && visibility !== "hidden" && width >= 1 && height >= 1;
}
