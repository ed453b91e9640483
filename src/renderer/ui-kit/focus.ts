import { partition } from "es-toolkit";
import { useEffect } from "react";
import { isFieldAwaited, isFieldInUse } from "./fieldInUse.ts";
import { isComposingKey } from "./isComposingKey.ts";
import { isRepeatedClick } from "./repeatedClicks.ts";

const CONTROLS = "button, a, summary, [role=menuitem], [role=option]";
const TEXTS = "input, textarea, [contenteditable=true]";
/** A tooltip that is open leaves the keys free. */
const WITH_OPEN_MENU = "[data-popup-open][aria-haspopup]";
/** It stands in for the message field. */
const CARD = "[data-slot=decision-card]";
/** The focus can still lie there, but no key does anything: a disabled button, or an item of a menu that is fading out. */
const WITHOUT_USE = ":disabled, [hidden] *, [data-closed], [data-closed] *";
/** They lie over the page, and remember what had the focus before. */
const OPENED = "[data-base-ui-portal], [data-opened]";

/** What has the focus, and all around it: from a popup, the way leads on to what opened it. */
let trail: Element[] = [];
const openers = new WeakMap<Element, Element[]>();
/** The key that was pressed last, if nothing was clicked since, and whether it was meant to write. */
let lastKey = "";
let isTyping = false;
let unwantedKey = "";
/** Whatever has the focus got there by the pointer, not by Tab. */
let isByPointer = false;
/** The control on which the first of several presses in a row was. */
let pressedControl: Element | null = null;
/** What a click or key has still to settle, once the page has answered it. */
let unsettled: (() => void) | undefined;

/**
 * For the page's root. From now on one rule says who gets the keys: whoever uses a control of the chat goes on writing in
 * its message field; any other dialog or menu hands the focus back to what opened it or, if that is gone, to the list or
 * page around it, never into a text.
 *
 * What belongs to a message field has its name as `data-message-place`. Returns the function that ends it.
 */
export function followFocus(): () => void {
  const ending = new AbortController();
  const listening = { capture: true, signal: ending.signal };
  trail = trailOf(document.activeElement);
  document.addEventListener("focusin", noteFocus, listening);
  document.addEventListener("focusout", noteLoss, listening);
  document.addEventListener("pointerdown", notePointer, listening);
  document.addEventListener("mousedown", stayInText, listening);
  document.addEventListener("pointerup", noteSelection, listening);
  document.addEventListener("click", noteClick, listening);
  document.addEventListener("keydown", noteKey, listening);
  return () => {
    ending.abort();
    trail = [];
  };
}

/** When what is `open` closes by itself, nothing else tells that its focus has to go somewhere. */
export function useFocusReturn(open = true): void {
  // A moment later a dialog is marked as closed, which may fade for a while yet.
  useEffect(() => (open ? () => queueMicrotask(settleFocus) : undefined), [open]);
}

/**
 * Nothing that takes keys has the focus, which was last at this message field or at what belongs to it. While nobody has
 * used anything yet, it is the chat's.
 */
export function isFocusFreeFor(place: string): boolean {
  const last = trail.length > 0 ? placeIn(trail)?.getAttribute("data-message-place") : "chat";
  return isFocusLost() && last === place;
}

/** For what has come up at this message field, which may take the keys now. */
export function offerFocus(place: string): void {
  if (isFocusFreeFor(place)) focusField(place, placeIn(trail));
}

/** A message field that holds words was the last to have the focus: what is typed next may still be meant for them. */
export function isMessageHalfWritten(): boolean {
  return Boolean(trail[0]?.matches("[data-message-field]") && trail[0].textContent);
}

/** Whoever was led to this message field from elsewhere writes there, unless they are writing somewhere already. */
export function leadTo(place: string): void {
  if (isFieldInUse()) return;
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  trail = [];
  settleSoon(() => focusField(place));
}

function isFocusLost(): boolean {
  const focused = document.activeElement;
  return !isFieldAwaited() && (!focused || focused === document.body || focused.matches(WITHOUT_USE));
}

export function topmostPopup(): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>("[aria-modal][data-open]")].at(-1);
}

function settleSoon(settle: () => void): void {
  unsettled = settle;
  setTimeout(settleNow);
}

function settleNow(): void {
  const settle = unsettled;
  unsettled = undefined;
  settle?.();
}

function settleFocus(): void {
  if (isFocusLost() || isCovered(document.activeElement)) goOnFrom(trail);
}

/** Whether anything has taken the focus. The rest of a text that has just gone would press what had opened it. */
function goOnFrom(used: Element[]): boolean {
  const place = placeIn(used);
  return place ? focusField(place.getAttribute("data-message-place"), place) : !isTyping && used.some(takesFocus);
}

/**
 * Or the card above it: half an answer goes first, and the card itself takes the keys only where there is nothing to write
 * in, never one of its buttons. Whoever used one of the two stays there. While none can be used, the focus stays lost, and
 * what comes up takes it.
 */
function focusField(name: string | null, used?: Element): boolean {
  const isTaken = partition([...textsAt(name), ...findAt(name, CARD)], (text) => Boolean(used?.contains(text)))
    .flat()
    .some(takesFocus);
  if (isTaken && document.activeElement?.matches(TEXTS)) unwantedKey = lastKey;
  return isTaken;
}

/** Half an answer, and the message. */
function textsAt(name: string | null): HTMLElement[] {
  const answers = findAt(name, `${CARD} textarea`).filter((text) => text.value || text.matches("[data-own-answer]"));
  return [...answers, ...findAt(name, " [data-message-field]").filter((text) => text.isContentEditable)];
}

const findAt = (name: string | null, inside: string) => [
  ...document.querySelectorAll<HTMLTextAreaElement>(`[data-message-place="${name}"]${inside}`),
];

/** A text that goes while somebody types in it leads to no other one. */
function placeIn([used, ...around]: Element[]): Element | undefined {
  const isHalfTyped = used?.matches(`${TEXTS}:not([data-message-field])`) && isTyping;
  return isHalfTyped ? undefined : [used, ...around].find((element) => element?.hasAttribute("data-message-place"));
}

function trailOf(element: Element | null): Element[] {
  const found: Element[] = [];
  for (let at = element; at && at !== document.body; at = at.parentElement) {
    found.push(at);
    const opener = openers.get(at);
    if (opener) return [...found, ...opener];
  }
  return found;
}

function noteFocus({ target }: FocusEvent): void {
  if (!(target instanceof HTMLElement) || target.matches("[data-base-ui-focus-guard]")) return;
  // An answer may place the focus before it closes the dialog.
  if (isCovered(target)) {
    settleSoon(settleFocus);
    return;
  }
  const opened = target.closest(OPENED);
  if (opened && !trail.includes(opened)) openers.set(opened, trail);
  trail = trailOf(target);
}

/** Whoever clicks beside all controls has left this one by their own will. */
function noteLoss({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(target instanceof HTMLElement)) return;
  queueMicrotask(() => {
    const isThere = target.isConnected && target.checkVisibility() && !target.matches(`[inert] *, ${WITHOUT_USE}`);
    if (!isThere) settleFocus();
  });
}

function notePointer(): void {
  lastKey = unwantedKey = "";
  isTyping = false;
  isByPointer = true;
}

/**
 * The second press of a double click was meant for the control that has led to this text, and would take it the focus. What
 * stands where one has gone, as the next question's "Allow", would get it, and a typed space would then press that.
 */
function stayInText(press: MouseEvent): void {
  const { target } = press;
  if (!isRepeatedClick(press)) pressedControl = target instanceof Element ? target.closest(CONTROLS) : null;
  else if (pressedControl && (!pressedControl.isConnected || document.activeElement?.matches(TEXTS)))
    press.preventDefault();
}

/** Whoever selects a text wants to copy it. In a field that takes the focus, the selection would be gone. */
function noteSelection(): void {
  if (isFocusLost() && getSelection()?.type === "Range") trail = [document.body];
}

/** By keyboard, whoever uses a control stays there. Its pointer leaves the keys free for writing. */
function noteClick({ target, detail }: MouseEvent): void {
  const control = detail > 0 && target instanceof Element && target.closest(CONTROLS);
  const used = control ? trailOf(control) : [];
  settleSoon(() => {
    const focused = document.activeElement;
    const isStillThere = focused instanceof HTMLElement && used.includes(focused) && !used[0]?.matches(WITH_OPEN_MENU);
    if (isStillThere && placeIn(used) && !focused.matches(`${TEXTS}, ${CARD} *`)) {
      if (!goOnFrom(used)) focused.blur();
    } else settleFocus();
  });
}

/**
 * Tab and Ctrl+Enter go on from what the pointer has used on a card. Any other key decides nothing there: half an answer
 * goes on, or the message.
 */
function leaveCardToWrite(event: KeyboardEvent): void {
  const focused = document.activeElement;
  const card = focused?.matches(TEXTS) ? undefined : focused?.closest(CARD);
  const isEnter = event.key === "Enter";
  // A screen reader's action counts as the pointer's, but not where it moves the focus afterwards.
  const isUsed = isByPointer && (focused === card || focused === pressedControl);
  if (!card || !isUsed || !(isEnter || writes(event)) || event.ctrlKey || event.metaKey || event.altKey) return;
  if (isEnter || !textsAt(card.getAttribute("data-message-place")).some(takesFocus)) event.preventDefault();
}

/**
 * In a menu of the chat that the pointer has opened, a letter or a space is no choice: the message goes on. A menu may be
 * open before it has the focus. One with a field of its own keeps its letters.
 */
function leaveMenuToWrite(event: KeyboardEvent): void {
  // One that is closing may have taken the focus with it.
  const focused = isFocusLost() ? trail[0] : document.activeElement;
  // A menu's frame may have the focus before its list does.
  const opened = focused?.closest(OPENED);
  const menu = opened ? opened.querySelector("[role=menu], [role=listbox]") : focused?.closest(WITH_OPEN_MENU);
  const isWriting = writes(event) && !event.ctrlKey && !event.metaKey && !event.altKey;
  if (!menu || !isWriting || !isByPointer || opened?.querySelector(TEXTS)) return;
  const used = trail;
  if (!placeIn(used)) return;
  menu.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  goOnFrom(used);
}

/** Also a key that an input method takes, as for Chinese. */
const writes = (event: KeyboardEvent) => event.key.length === 1 || isComposingKey({ nativeEvent: event });

function noteKey(event: KeyboardEvent): void {
  const { key, repeat } = event;
  const focused = document.activeElement;
  if (key === "Tab") isByPointer = false;
  leaveMenuToWrite(event);
  leaveCardToWrite(event);
  // On a busy machine the next key comes before any timer. It is still on its way to where the focus was.
  settleNow();
  // Escape is for whatever is open, wherever the focus is.
  if (document.activeElement !== focused && key !== "Escape") {
    event.stopImmediatePropagation();
    if (key.length > 1) event.preventDefault();
  }
  // The second press of a double one, or a key held down, was meant for what has just closed, and would send the text.
  if (key === unwantedKey && (key === "Enter" || key === " ") && !event.ctrlKey && !event.metaKey) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  if (!repeat) unwantedKey = "";
  lastKey = key;
  isTyping = writes(event) && !focused?.matches(CONTROLS);
  if (!isTyping) settleSoon(settleFocus);
}

function takesFocus(element: Element): boolean {
  if (!(element instanceof HTMLElement) || element.matches(WITHOUT_USE) || isCovered(element)) return false;
  element.focus({ preventScroll: true });
  if (document.activeElement === element) return true;
  // The root of all pages is no place, and stays in reach when a cover lies over them.
  if (element.hasAttribute("tabindex") || element.parentElement === document.body) return false;
  // A list or a page takes it only for as long as nothing else does, and then nothing is marked by it.
  element.tabIndex = -1;
  element.style.outline = "none";
  element.focus({ preventScroll: true });
  const end = () => {
    element.removeAttribute("tabindex");
    element.style.removeProperty("outline");
  };
  if (document.activeElement !== element) end();
  else element.addEventListener("blur", end, { once: true });
  return document.activeElement === element;
}

/** The primitive hides from screen readers what a modal popup covers; live regions it only marks. */
function isCovered(element: Element | null): boolean {
  const popup = topmostPopup();
  if (!element || !popup || popup.contains(element)) return false;
  return element === document.body || element.closest("[aria-hidden=true], body > [data-base-ui-inert]") !== null;
}
