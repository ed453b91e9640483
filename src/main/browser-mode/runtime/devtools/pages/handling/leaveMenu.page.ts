import { freePointOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import { OPENS_LIST } from "../reading/controlsOnPage.page.ts";
import delay from "./delay.page.ts";
import { leaveField } from "./leaveField.page.ts";

const LIST = `[role=menu], [role=listbox], ${OPENS_LIST}[aria-expanded=true]`;
const ESCAPE = { key: "Escape", code: "Escape", keyCode: 27, bubbles: true, cancelable: true, composed: true };
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/** While a menu, the list of a choice or a calendar is open, many pages keep the pointer and the focus from all else. */
export async function leaveMenu(next: Element): Promise<void> {
  const { activeElement: focused } = document;
  const list = focused?.closest(LIST);
  if (list?.contains(next) || freePointOf(next)) return;
  next.scrollIntoView({ block: "center", behavior: "instant" });
  if (freePointOf(next)) return;
  if (list || liesUnderClearSheet(next)) focused?.dispatchEvent(new KeyboardEvent("keydown", ESCAPE));
  // Its calendar may lie there as long as a field has the focus.
  else if (!leaveField()) return;
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(next); waited += PAUSE_MS) await delay(PAUSE_MS);
}

/** It only catches the press that closes what is open. That under a dialog is dark. */
function liesUnderClearSheet(element: Element): boolean {
  const { x, y } = centreOf(element.getBoundingClientRect());
  const sheet = document.elementFromPoint(x, y);
  if (!sheet || sheet.hasChildNodes() || sheet.clientWidth < document.documentElement.clientWidth) return false;
  return getComputedStyle(sheet).backgroundColor === "rgba(0, 0, 0, 0)";
}
