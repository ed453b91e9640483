import { findChanges } from "../reading/editorLines.page.ts";
import {
  isSameText,
  ROLES_WITHOUT_TEXT,
  setWholeValue,
  shownTextOf,
  takesWholeValue,
} from "../reading/fieldValues.page.ts";
import type { FieldContent, PreparedField } from "../reading/pageAnswers.ts";
import { focusedElement } from "../reading/whoTyped.page.ts";
import delay from "./delay.page.ts";

/** Many pages look at what was typed a moment later, and only then change it or set it back. */
const SECOND_THOUGHTS_MS = 150;
export const LOCKED = ":disabled, input[readonly], textarea[readonly]";

/** Tells what is still to be typed there. */
export function prepareField(field: Element, index: number, text: string): PreparedField {
  if (takesWholeValue(field)) {
    const before = shownTextOf(field);
    const expected = setWholeValue(field, text, index);
    return { expected, isUnchanged: expected === before };
  }
  // Some write a text in their own way, and would do so again with what they have made of it.
  if (shownTextOf(field) === text) return { expected: text, isUnchanged: true };
  if (isFormField(field)) return { expected: text, takesKeys: true };
  // Where a paragraph is an editor of its own, the browser's way to begin another within it isn't saved.
  const isParagraph = (it: Element) => isBlock(it) && !it.matches(":has(> div)");
  const lineCommand = [...field.children].some(isParagraph) ? "insertNewline" : "insertLineBreak";
  return { expected: text, changes: findChanges(field, text), lineCommand };
}

const isBlock = (element: Element) => !/^(inline|contents|ruby)/.test(getComputedStyle(element).display);

export async function readField(find: () => Element | undefined, expected: string): Promise<FieldContent> {
  // A text that comes as a whole brings no keys, and many pages search, filter or calculate after one.
  find()?.dispatchEvent(new KeyboardEvent("keyup", { key: "Unidentified", bubbles: true, composed: true }));
  await delay(SECOND_THOUGHTS_MS);
  const field = find();
  const value = field?.isConnected ? shownTextOf(field) : "";
  if (field instanceof HTMLInputElement && field.type === "password") return { isExpected: value === expected };
  // A part of a date may show "3" for "03".
  const isSameNumber = field?.role === "spinbutton" && expected !== "" && Number(value) === Number(expected);
  return { isExpected: isSameNumber || isSameText(value, expected), value };
}

/** A part of an editor leaves the focus with the editor. */
export function hasFocus(field: Element | undefined, focused: EventTarget | null): boolean {
  if (!field || !(focused instanceof Element)) return false;
  return focused === field || (field instanceof HTMLElement && field.isContentEditable && focused.contains(field));
}

function isFormField(element: Element | null): element is HTMLElement {
  if (element instanceof HTMLInputElement) return !(element.type in ROLES_WITHOUT_TEXT) || takesWholeValue(element);
  return element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement;
}

function takesText(element: Element | null): element is HTMLElement {
  return isFormField(element) || (element instanceof HTMLElement && element.isContentEditable);
}

/**
 * Gives the field that then has the focus. A page may pass it on to one of its own choice. A field that is hidden or
 * lies under a modal dialog refuses it, and the text would go into another.
 */
export async function takeFocus(element: Element): Promise<HTMLElement | undefined> {
  if (!takesText(element)) return undefined;
  const before = focusedElement();
  element.focus();
  // Some fields are unlocked by it, or give way to another, a moment later.
  await delay(0);
  const focused = focusedElement();
  if (hasFocus(element, focused)) return element;
  if (focused === before) return undefined;
  return takesText(focused) ? focused : element;
}
