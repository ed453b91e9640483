import { ancestorsOf, parentOf } from "#shared/shownTree.page.ts";
import { freePointOf, shownPartOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import { dialogInFront, isBehind, OVERLAY } from "../reading/controlsOnPage.page.ts";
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
 * closes as the focus goes on, or by a press beside it. A key, or a press on any other control, could do something here that the
 * agent never hears of.
 */
export async function leaveMenu(next: Element): Promise<void> {
  if (freePointOf(next)) return;
  shownPartOf(next).scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  const left = focusedElement();
  // A dialog would close with all that is filled in there.
  if (freePointOf(next) || left?.closest(LIST)?.contains(next) || isBehind(next, dialogInFront())) return;
  leaveField();
  if (!personHasTyped() && left && next instanceof HTMLElement) {
    left.blur();
    next.focus({ preventScroll: true });
  }
  for (const type of PRESS) {
    // Many close as the focus goes or as the button goes down, and what is then there isn't to be pressed.
    if (freePointOf(next)) return;
    groundOver(next).dispatchEvent(new PointerEvent(type, { pointerType: "mouse", bubbles: true, composed: true }));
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

/**
 * A clear sheet as large as the screen, which takes every press but those on the list. Else the page as a whole, or the inside of its
 * dialog: many lists, such as Arco's, listen for a press beside them, and no row or button takes this one for its own.
 */
function groundOver(next: Element): Element {
  const { x, y } = centreOf(next.getBoundingClientRect());
  const { clientHeight } = document.documentElement;
  const sheet = document.elementsFromPoint(x, y).find((layer) => layer.clientHeight >= clientHeight);
  const isClear = sheet && !sheet.hasChildNodes() && getComputedStyle(sheet).backgroundColor === "rgba(0, 0, 0, 0)";
  return isClear
    ? sheet
    : (ancestorsOf(next).find((box) => parentOf(box)?.matches(OVERLAY)) ?? document.documentElement);
}
