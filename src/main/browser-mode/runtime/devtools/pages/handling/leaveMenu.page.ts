import { closestShown, holds } from "#shared/shownTree.page.ts";
import { centreOf, freePointOf, shownPartOf } from "../reading/aiming.page.ts";
import { DIALOG, dialogInFront, isBehind } from "../reading/controlsOnPage.page.ts";
import { isSameText, shownTextOf } from "../reading/fieldValues.page.ts";
import { focusedElement, personHasTyped } from "../reading/whoTyped.page.ts";
import delay from "./delay.page.ts";
import { filledFields } from "./filledFields.page.ts";
import { hasFocus } from "./typing.page.ts";

const LIST = "[role=menu], [role=listbox]";
const PRESS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click"];
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/**
 * Brings what is pressed next into view. An open menu, list or calendar may still lie over it, or keep the pointer from it. That
 * closes as the focus goes on, or by a press on what takes them all. Any other press, or a key, could do something here that the
 * agent never hears of.
 */
export async function leaveMenu(next: Element): Promise<void> {
  if (freePointOf(next)) return;
  shownPartOf(next).scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  const left = focusedElement();
  const list = closestShown(left, LIST);
  // A dialog would close with all that is filled in there.
  if (freePointOf(next) || (list && holds(list, next)) || isBehind(next, dialogInFront())) return;
  leaveField();
  if (!personHasTyped() && left && next instanceof HTMLElement) {
    left.blur();
    next.focus({ preventScroll: true });
  }
  for (const type of PRESS) {
    // Many close as the focus goes or as the button goes down, and what is then there isn't to be pressed.
    if (freePointOf(next)) return;
    groundOver(next)?.dispatchEvent(new PointerEvent(type, { pointerType: "mouse", bubbles: true, composed: true }));
    await delay(0);
  }
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(next); waited += PAUSE_MS) await delay(PAUSE_MS);
}

/** Unless the person writes on there. */
export function leaveField(): void {
  const focused = focusedElement();
  const isAgents = [...filledFields()].some(
    ([field, text]) => hasFocus(field, focused) && (!personHasTyped() || isSameText(shownTextOf(field), text)),
  );
  if (isAgents) focused?.blur();
}

/** What takes every press but those on the list, as large as the screen: the page or dialog itself, or a clear sheet. */
function groundOver(next: Element): Element | undefined {
  const { x, y } = centreOf(next.getBoundingClientRect());
  const isScreen = (layer: Element) => layer.clientHeight >= (document.scrollingElement ?? layer).clientHeight;
  const layers = document.elementsFromPoint(x, y);
  const list = closestShown(layers[0] ?? null, `${DIALOG}, ${LIST}`);
  // Behind a mere list or calendar, the page or dialog takes them. With fields, what is filled in there would go, too.
  const isMereList = list && !holds(list, next) && !list.querySelector("input, textarea");
  if (isMereList) return closestShown(next, `${DIALOG}, body`) ?? undefined;
  const ground = layers.find((layer) => holds(layer, next) || isScreen(layer));
  if (ground && holds(ground, next)) return isScreen(ground) || closestShown(next, "[inert]") ? ground : undefined;
  const isClear = ground && !ground.hasChildNodes() && getComputedStyle(ground).backgroundColor === "rgba(0, 0, 0, 0)";
  return isClear ? ground : undefined;
}
