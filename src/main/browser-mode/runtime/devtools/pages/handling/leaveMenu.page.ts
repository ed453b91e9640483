import { freePointOf } from "../reading/aiming.page.ts";
import { centreOf } from "../reading/centreOf.page.ts";
import { DIALOG } from "../recognising/recognise.page.ts";
import delay from "./delay.page.ts";

const MENU = ":is([role=menu], [role=listbox]):not([role=dialog] *, dialog *)";
/** Some libraries call the box around a list a dialog, but still say what has opened it. */
const OPENER = ":is([aria-haspopup=menu], [aria-haspopup=listbox])[aria-expanded=true]:not([role=dialog] *, dialog *)";
const PRESS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click"];
const CLOSING_MS = 500;
const PAUSE_MS = 50;

/**
 * While a menu or choice is open, many pages keep the pointer and the focus from all else: by a sheet under it, or by letting
 * no press through to anything. People close it by a press beside it.
 */
export async function leaveMenu(next: Element): Promise<void> {
  // What has opened it would open it again.
  if (freePointOf(next) || next.ariaExpanded === "true") return;
  const beside = { x: 1, y: innerHeight / 2 };
  const sheet = document.elementFromPoint(beside.x, beside.y);
  const { x, y } = centreOf(next.getBoundingClientRect());
  const isShut = sheet?.contains(next)
    ? getComputedStyle(next).pointerEvents === "none" || next.closest("[inert]")
    : sheet && document.elementsFromPoint(x, y).includes(sheet);
  // That of a dialog may close with all that is filled in there.
  if (!sheet || !isShut || sheet.parentElement?.querySelector(DIALOG)) return;
  const isOpen = (menu: Element) => menu.checkVisibility() && getComputedStyle(menu).pointerEvents !== "none";
  const menus = [...document.querySelectorAll(MENU)].filter(isOpen);
  const isOver = menus.some((it) => sheet.compareDocumentPosition(it) & Node.DOCUMENT_POSITION_FOLLOWING);
  if (!isOver && !document.querySelector(OPENER)) return;
  const place = { clientX: beside.x, clientY: beside.y, pointerType: "mouse", bubbles: true };
  for (const type of PRESS) sheet.dispatchEvent(new PointerEvent(type, place));
  for (let waited = 0; waited < CLOSING_MS && !freePointOf(next); waited += PAUSE_MS) await delay(PAUSE_MS);
}
