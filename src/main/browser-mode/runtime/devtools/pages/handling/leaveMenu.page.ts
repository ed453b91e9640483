import { freePointOf } from "../reading/aiming.page.ts";
import { OPENS_LIST } from "../reading/controlsOnPage.page.ts";
import delay from "./delay.page.ts";

const LIST = `[role=menu], [role=listbox], ${OPENS_LIST}[aria-expanded=true]`;
const ESCAPE = { key: "Escape", code: "Escape", keyCode: 27, bubbles: true, cancelable: true, composed: true };
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/** While a menu or the list of a choice has the focus, many pages keep the pointer and the focus from all else. */
export async function leaveMenu(next: Element): Promise<void> {
  const { activeElement: focused } = document;
  const list = focused?.closest(LIST);
  if (!list || list.contains(next) || freePointOf(next)) return;
  next.scrollIntoView({ block: "center", behavior: "instant" });
  if (!freePointOf(next)) focused?.dispatchEvent(new KeyboardEvent("keydown", ESCAPE));
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(next); waited += PAUSE_MS) await delay(PAUSE_MS);
}
