import type { SeenThing } from "@korvane/protocol";
import { closestShown, holdersOf } from "#shared/shownTree.page.ts";
import { INTERACTIVE, TICKED } from "./controlsOnPage.page.ts";
import { roleOf } from "./roleOf.page.ts";

const SEARCHES = "[type=search], [role=searchbox], search *, [role=search] *";
const LEADS_ON = ":is(nav, [role=navigation]) :not(form *)";
/** As component libraries call the box below a list with the numbers of its pages. */
const PAGES = "[class*=paginat i] :not(form *)";
const OPENS_PART = `[role=tab], [aria-haspopup]:not([aria-haspopup=false]), [aria-expanded]:not(${TICKED}), summary, summary :not(${INTERACTIVE})`;

/** What says of itself that it is for searching, shows another page, or only opens a part of this. In a form, "Next" may send that. */
export function shownBy(control: Element): SeenThing["shows"] {
  const role = roleOf(control);
  const { form, type } = control as Partial<HTMLButtonElement>;
  if (control.matches(SEARCHES)) return "search";
  // It may say that it opens a dialog, and put something into the cart before.
  if (form && type === "submit") return undefined;
  // While one writes a letter, it may offer templates or names. A line that does so is for a search or a choice.
  if (control.matches("textarea, [contenteditable]")) return undefined;
  const turnsPage = control.matches(PAGES) && /^\d+$/.test(control.textContent.trim());
  // A component's button may say so outside. In the popover itself it only closes that, after what else it does.
  const opensPopover =
    holdersOf(control).some((it) => it.matches("[popovertarget]")) && !closestShown(control, "[popover]");
  const isToPart = control instanceof HTMLAnchorElement && document.getElementById(control.hash.slice(1)) !== null;
  if (control.matches(OPENS_PART) || opensPopover || isToPart || turnsPage) return "part";
  return control.matches(LEADS_ON) || role === "link" ? "page" : undefined;
}
