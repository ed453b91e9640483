import { freePointOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import { dialogInFront, isBehind, OPENS_LIST } from "../reading/controlsOnPage.page.ts";
import { isSameText, shownTextOf } from "../reading/fieldValues.page.ts";
import { personHasTyped } from "../reading/whoTyped.page.ts";
import delay from "./delay.page.ts";
import { filledFields } from "./filledFields.page.ts";
import { hasFocus } from "./typing.page.ts";

const LIST = `[role=menu], [role=listbox], ${OPENS_LIST}[aria-expanded=true]`;
const PRESS = ["pointerdown", "mousedown", "pointerup", "mouseup"];
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/**
 * An open menu, list or calendar may lie over all else, or keep the pointer from it. People close it by a press beside it. This one
 * goes to what is around both, so that a dialog there stays open, and no row or calendar takes it for a press of its own.
 */
export async function leaveMenu(next: Element): Promise<void> {
  const list = document.activeElement?.closest<HTMLElement>(LIST);
  if (list?.contains(next) || freePointOf(next)) return;
  next.scrollIntoView({ block: "center", behavior: "instant" });
  if (freePointOf(next)) return;
  const sheet = sheetOver(next, list);
  // A dialog would close with all that is filled in there.
  if (!list && !sheet && isBehind(next, dialogInFront())) return;
  const ground = sheet ?? groundAround(next);
  leaveField();
  // Some lists close only as their field loses the focus.
  if (!personHasTyped()) list?.blur();
  for (const type of sheet ? [...PRESS, "click"] : PRESS) {
    const press = new PointerEvent(type, { pointerType: "mouse", bubbles: true, composed: true });
    ground?.dispatchEvent(press);
  }
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(next); waited += PAUSE_MS) await delay(PAUSE_MS);
}

/** Lists that take the focus often lie in no dialog, though opened in one. */
function groundAround(next: Element): Element | null {
  let ground = next.parentElement;
  while (ground && !ground.contains(document.activeElement)) ground = ground.parentElement;
  return ground === document.body ? next.parentElement : ground;
}

/** Unless the person writes on there. */
export function leaveField(): void {
  const { activeElement } = document;
  const isAgents = [...filledFields()].some(
    ([field, text]) => hasFocus(field, activeElement) && (!personHasTyped() || isSameText(shownTextOf(field), text)),
  );
  if (isAgents && activeElement instanceof HTMLElement) activeElement.blur();
}

/** It only catches the press that closes what is open. That under a dialog is dark. */
function sheetOver(element: Element, list: Element | null | undefined): Element | undefined {
  // Some lists make all else inert. Then this gets the press.
  if (list && element.closest("[inert]")) return document.body;
  const { x, y } = centreOf(element.getBoundingClientRect());
  const sheet = document.elementFromPoint(x, y);
  const { clientWidth, clientHeight } = document.scrollingElement ?? document.documentElement;
  if (!sheet || sheet.hasChildNodes() || sheet.clientWidth < clientWidth || sheet.clientHeight < clientHeight) {
    return undefined;
  }
  return getComputedStyle(sheet).backgroundColor === "rgba(0, 0, 0, 0)" ? sheet : undefined;
}
