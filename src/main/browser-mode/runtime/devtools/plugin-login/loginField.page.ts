// Runs in isolated worlds, and answers only in our extension's.
import { KORVANE_BROWSER_EXTENSION_ID } from "@korvane/protocol";
import type { PluginFieldFill } from "./PluginAutofillDocument.ts";

declare const chrome: { runtime?: { id?: string } } | undefined;
declare const __korvanePluginAutofillDocumentProof__: (() => { nonce: string; challenge: string } | null) | undefined;
declare const __korvanePluginAutofillProbeIntent__: ((pair: unknown) => unknown) | undefined;

const CLIPPING = ["hidden", "clip", "auto", "scroll"];

export default {
  /** In the extension's worker. */
  probe(pair: unknown): unknown {
    if (!isOurs() || typeof __korvanePluginAutofillProbeIntent__ !== "function") return null;
    return __korvanePluginAutofillProbeIntent__(pair);
  },

  prove(selectors: string[]) {
    const proof = readProof();
    if (!proof || !isInFront()) return null;
    // A selector counts only if it finds the focused field. With no match, or with two, the
    // selector is null, yet the proof is still returned, so the document can be found without a
    // field.
    const focused = selectors.filter((selector) => focusedField(selector));
    const focusedSelector = focused.length === 1 ? focused[0] : null;
    return { proof, url: location.href, origin: location.origin, focusedSelector };
  },

  isFocusedFrame(element: Element): boolean {
    // Only undefined, another world, is refused. Null passes, because the page around a box need
    // not hold a proof itself.
    if (readProof() === undefined || !isInFront()) return false;
    return element instanceof HTMLIFrameElement && element === document.activeElement && isVisible(element);
  },

  fill({ url, origin, proofNonce, challenge, selector, value, deadline }: PluginFieldFill): boolean {
    const proof = readProof();
    if (proof?.nonce !== proofNonce || proof.challenge !== challenge) return false;
    if (location.href !== url || location.origin !== origin || !isInFront()) return false;
    const field = focusedField(selector);
    // The time is compared right before the write, so a script that starts late changes nothing.
    if (!field || Date.now() >= deadline) return false;
    // This world doesn't see a setter of the page's.
    field.value = value;
    // Setting a value from script fires no events, so both are sent for the page's listeners, and
    // they bubble to reach handlers on ancestors.
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
    return true;
  },
};

function isOurs(): boolean {
  return typeof chrome !== "undefined" && chrome.runtime?.id === KORVANE_BROWSER_EXTENSION_ID;
}

/** Undefined in any other world; null while the document has none. */
function readProof() {
  if (!isOurs() || typeof __korvanePluginAutofillDocumentProof__ !== "function") return undefined;
  return __korvanePluginAutofillDocumentProof__();
}

function isInFront(): boolean {
  return document.visibilityState === "visible" && document.hasFocus();
}

function focusedField(selector: string): HTMLInputElement | undefined {
  let field = document.activeElement;
  // At a shadow host activeElement names the host, so this goes down through nested open roots to
  // the field itself.
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
  if (!(field instanceof HTMLInputElement) || field.disabled || field.readOnly || field.type === "hidden")
    return undefined;
  try {
    // The lookup starts at the field's own root, since querySelector doesn't reach into shadow
    // trees. A field that is only the second match is refused.
    const isFirst = (field.getRootNode() as Document | ShadowRoot).querySelector(selector) === field;
    return isFirst && isVisible(field) ? field : undefined;
  } catch {
    // An invalid selector makes querySelector throw, and counts as no match.
    return undefined;
  }
}

function isVisible(element: Element): boolean {
  const box = element.getBoundingClientRect();
  // This is the part of the box inside the viewport, which each clipping ancestor narrows. A box
  // from -20 to 100 starts as 0 to 100; an ancestor from 0 to 60 leaves 0 to 60, and one from 100
  // to 200 leaves nothing.
  let [left, right] = [Math.max(box.left, 0), Math.min(box.right, innerWidth)];
  let [top, bottom] = [Math.max(box.top, 0), Math.min(box.bottom, innerHeight)];
  for (let node: Element | undefined = element; node; node = parentOf(node)) {
    const style = getComputedStyle(node);
    const isHidden = node.hasAttribute("hidden") || style.display === "none" || style.visibility !== "visible";
    if (isHidden || Number(style.opacity) <= 0 || style.contentVisibility === "hidden") return false;
    // The element's own overflow clips its content, not itself, and an element with display
    // contents has no box to clip with.
    if (node === element || style.display === "contents" || scrollsViewport(node)) continue;
    const clip = node.getBoundingClientRect();
    if (CLIPPING.includes(style.overflowX)) [left, right] = [Math.max(left, clip.left), Math.min(right, clip.right)];
    if (CLIPPING.includes(style.overflowY)) [top, bottom] = [Math.max(top, clip.top), Math.min(bottom, clip.bottom)];
  }
  return right > left && bottom > top;
}

function parentOf(node: Element): Element | undefined {
  // A shadow root's child has no parentElement, so the walk goes on at the host. Above the root
  // element it ends with undefined.
  return node.parentNode instanceof ShadowRoot ? node.parentNode.host : (node.parentElement ?? undefined);
}

/** Such an element's overflow belongs to the viewport, not to its own box. */
function scrollsViewport(node: Element): boolean {
  const root = document.documentElement;
  // The body hands its overflow to the viewport only while the root element's own is visible.
  return node === root || (node === document.body && getComputedStyle(root).overflow === "visible");
}
