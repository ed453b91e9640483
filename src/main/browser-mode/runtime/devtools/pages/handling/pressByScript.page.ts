import { closestShown } from "#shared/shownTree.page.ts";
import { innermostAt } from "../reading/aiming.page.ts";
import type { MousePress } from "../reading/pageScriptTerms.ts";
import { focusedElement } from "../reading/whoTyped.page.ts";

const KEY = Symbol.for("korvane.press");
const BUTTONS = ["left", "middle", "right"];
/** By the button that is pressed. */
export const ENDS = ["click", "auxclick", "contextmenu"];
const FOCUSABLE = "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]";

/** For whoever looks at what the agent presses. Each script that runs in the page is a copy of its own. */
export const isOurPress = (event: Event) => Reflect.has(event, KEY);

/**
 * A press into a page that is seen takes the keyboard along, from whatever window somebody types in. There it is made by
 * script, which does the same but for what only a hand may do. Gives whether it was.
 */
export function pressByScript({
  type,
  x,
  y,
  button,
  clickCount,
  hasKeyboard = document.hasFocus(),
}: MousePress): boolean {
  const target = innermostAt({ x, y });
  const isPress = type === "mousePressed";
  const pressed = Reflect.get(document, KEY);
  Reflect.deleteProperty(document, KEY);
  // The keyboard is here, or the press is for another website's page. A release goes the way of its press.
  const isByHand = isPress ? hasKeyboard || target?.matches("iframe, frame, embed, object") : !pressed;
  if (!target || isByHand) return false;
  const place = { clientX: x, clientY: y, button: BUTTONS.indexOf(button), detail: clickCount };
  const kind = { ...place, bubbles: true, cancelable: true, composed: true, view: window };
  const tell = (name: string) => {
    const isPointer = name.startsWith("pointer");
    const pointer = { ...kind, detail: 0, pointerId: 1, pointerType: "mouse", isPrimary: true };
    const event = isPointer ? new PointerEvent(name, pointer) : new MouseEvent(name, kind);
    Reflect.set(event, KEY, true);
    return target.dispatchEvent(event);
  };
  if (isPress) {
    Reflect.set(document, KEY, target);
    tell("pointerdown");
    if (tell("mousedown")) moveFocus(target);
    return true;
  }
  tell("pointerup");
  tell("mouseup");
  if (pressed === target) tell(ENDS[kind.button] ?? "click");
  if (clickCount === 2) tell("dblclick");
  return true;
}

function moveFocus(target: Element): void {
  const field = closestShown(target, FOCUSABLE) as HTMLElement | null;
  if (field) field.focus({ preventScroll: true });
  else focusedElement()?.blur();
}
