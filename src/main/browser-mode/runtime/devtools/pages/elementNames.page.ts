import { isEditor } from "./controlsOnPage.page.ts";
import { SECRET, shownTextOf } from "./fieldValues.page.ts";
import { textOf } from "./textOf.page.ts";

const BUTTON_TYPES = ["submit", "button", "reset"];

export function nameOf(element: Element): string {
  const text = isEditor(element) ? shownTextOf(element).trim() : textOf(element, "name");
  return givenNameOf(element) || text || hintOf(element) || shownValueOf(element);
}

/** Its name, apart from what is typed or chosen in it. */
export function labelOf(element: Element): string {
  const isButton = element instanceof HTMLInputElement && BUTTON_TYPES.includes(element.type);
  const isField =
    element.matches("input, textarea, select") || (element instanceof HTMLElement && element.isContentEditable);
  const text = isField ? "" : element.textContent?.replace(/\s+/g, " ").trim();
  return givenNameOf(element) || text || hintOf(element) || (isButton ? element.value : "");
}

function givenNameOf(element: Element): string {
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  // A choice that a page draws itself often names itself, too, for what is chosen.
  const labels = ids.flatMap((id) =>
    id === element.id ? [] : (document.getElementById(id)?.textContent?.trim() ?? []),
  );
  return element.getAttribute("aria-label") || labels.join(" ");
}

const hintOf = (element: Element) => element.getAttribute("placeholder") || element.getAttribute("alt") || "";

/** The snapshot goes to the agent's model, which must never see a filled-in password. */
function shownValueOf(element: Element): string {
  if (element.matches(SECRET)) return "";
  return "value" in element && typeof element.value === "string" ? element.value : "";
}
