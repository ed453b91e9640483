import { CAPTURING_ATTRIBUTE, PAGE_ID_ATTRIBUTE } from "@korvane/protocol";
import { aimAt, missesNextPress } from "./aiming.page.ts";
import { setWholeValue, takesWholeValue } from "./fieldValues.page.ts";
import { ELEMENT_INDEX_ATTRIBUTE, type PageActions } from "./pageScriptTerms.ts";
import { refusal } from "./refusal.page.ts";

const INPUTS_WITHOUT_TEXT = ["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"];

export default {
  setPageIdentity(pageId) {
    const mark = () => {
      if (!document.documentElement) return;
      document.documentElement.setAttribute(PAGE_ID_ATTRIBUTE, pageId);
      observer.disconnect();
    };
    // A document that has only just arrived has no root yet.
    const observer = new MutationObserver(mark);
    observer.observe(document, { childList: true });
    mark();
  },

  elementPoint: (index) => aimAt(requireMarked(index), index),

  missesNextPress: (index) => missesNextPress(requireMarked(index)),

  selectorPoint(selector) {
    const element = document.querySelector(selector);
    if (!(element instanceof HTMLElement)) return null;
    const { left, top, width, height } = element.getBoundingClientRect();
    if (width <= 0 || height <= 0) return null;
    return { x: left + Math.min(0.5, width / 2), y: top + Math.min(0.5, height / 2) };
  },

  prepareField(index, text) {
    const element = requireMarked(index);
    if (!takesText(element) || !takeFocus(element)) throw refusal(index, "is not editable");
    // Asked after the focus, which is when some login forms unlock their fields.
    if (element.matches(":disabled, input[readonly], textarea[readonly]")) throw refusal(index, "is not editable");
    if (takesWholeValue(element)) {
      setWholeValue(element, text, index);
      return "filled";
    }
    empty(element);
    element.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "insertText", data: "" }));
    return "emptied";
  },

  markCapturing(isCapturing) {
    document.documentElement?.toggleAttribute(CAPTURING_ATTRIBUTE, isCapturing);
  },

  // Instant even where the page asks for smooth scrolling: the next snapshot must not measure a moving page.
  scrollToElement(index) {
    findMarked(index)?.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  },

  scrollWindow(deltaX, deltaY) {
    scrollBy({ left: deltaX, top: deltaY, behavior: "instant" });
  },

  visibleText(maxLength) {
    // biome-ignore lint/performance/useDomNodeTextContent: only the text that a user sees is wanted
    return (document.body?.innerText ?? "").slice(0, maxLength);
  },
} satisfies PageActions;

function findMarked(index: number): Element | null {
  return document.querySelector(`[${ELEMENT_INDEX_ATTRIBUTE}="${CSS.escape(String(index))}"]`);
}

function requireMarked(index: number): Element {
  const element = findMarked(index);
  if (!element) throw refusal(index, "not found");
  return element;
}

function takesText(element: Element): element is HTMLElement {
  if (element instanceof HTMLInputElement) return !INPUTS_WITHOUT_TEXT.includes(element.type);
  if (element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement) return true;
  return element instanceof HTMLElement && element.isContentEditable;
}

/** A field that is hidden or lies under a modal dialog refuses the focus, and its text would go into another. */
function takeFocus(element: HTMLElement): boolean {
  const before = document.activeElement;
  element.focus();
  const focused = document.activeElement;
  // A page may pass the focus on to a field of its own choice, and a part of an editor leaves it with the editor.
  return focused === element || focused !== before || Boolean(element.isContentEditable && focused?.contains(element));
}

/** Through the setter of the element's type: a framework that put its own on the element would miss the change. */
function empty(element: HTMLElement): void {
  if (element instanceof HTMLInputElement) Reflect.set(HTMLInputElement.prototype, "value", "", element);
  else if (element instanceof HTMLTextAreaElement) Reflect.set(HTMLTextAreaElement.prototype, "value", "", element);
  else element.textContent = "";
}
