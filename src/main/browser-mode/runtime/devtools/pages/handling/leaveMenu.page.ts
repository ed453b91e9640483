import { freePointOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import { OPENS_LIST } from "../reading/controlsOnPage.page.ts";
import { isSameText, shownTextOf } from "../reading/fieldValues.page.ts";
import { personHasTyped } from "../reading/whoTyped.page.ts";
import delay from "./delay.page.ts";
import { filledFields } from "./filledFields.page.ts";
import { hasFocus } from "./typing.page.ts";

const LIST = `[role=menu], [role=listbox], ${OPENS_LIST}[aria-expanded=true]`;
const ESCAPE = { key: "Escape", code: "Escape", keyCode: 27, bubbles: true, cancelable: true, composed: true };
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/**
 * While a menu, the list of a choice or a calendar is open, many pages keep the pointer and the focus from all else. Others lie
 * over what is below as long as their field has the focus.
 */
export async function leaveMenu(next: Element): Promise<void> {
  const { activeElement: focused } = document;
  const list = focused?.closest(LIST);
  if (list?.contains(next) || freePointOf(next)) return;
  next.scrollIntoView({ block: "center", behavior: "instant" });
  // The key would close many a dialog around them, too.
  if (!freePointOf(next) && leaveField()) await untilFree(next);
  if (freePointOf(next) || !(list || liesUnderClearSheet(next))) return;
  focused?.dispatchEvent(new KeyboardEvent("keydown", ESCAPE));
  await untilFree(next);
}

async function untilFree(element: Element): Promise<void> {
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(element); waited += PAUSE_MS) await delay(PAUSE_MS);
}

/** Gives whether it was the agent's. */
export function leaveField(): boolean {
  const { activeElement } = document;
  // Not where the person writes on.
  const isAgents = [...filledFields()].some(
    ([field, text]) => hasFocus(field, activeElement) && (!personHasTyped() || isSameText(shownTextOf(field), text)),
  );
  if (isAgents && activeElement instanceof HTMLElement) activeElement.blur();
  return isAgents;
}

/** It only catches the press that closes what is open. That under a dialog is dark. */
function liesUnderClearSheet(element: Element): boolean {
  const { x, y } = centreOf(element.getBoundingClientRect());
  const sheet = document.elementFromPoint(x, y);
  if (!sheet || sheet.hasChildNodes() || sheet.clientWidth < document.documentElement.clientWidth) return false;
  return getComputedStyle(sheet).backgroundColor === "rgba(0, 0, 0, 0)";
}
