import type { ElementState } from "@korvane/protocol";
import { isEditor } from "./controlsOnPage.page.ts";
import { SECRET, shownTextOf, tickOf, VALUE_FIELD } from "./fieldValues.page.ts";
import { textOf } from "./textOf.page.ts";

/** Of an editor: more than paragraphs. */
const FORMATTED = ":not(p, div, span, br)";
const TICKS: Partial<Record<string, string>> = { true: "checked", false: "unchecked", mixed: "mixed" };

/** The value is whole. */
export function stateOf(element: Element, name: string): ElementState {
  const isOn = (attribute: string) => element.getAttribute(`aria-${attribute}`) === "true";
  const states = [
    TICKS[tickOf(element)],
    isOn("selected") && "selected",
    isOn("pressed") && "pressed",
    (element.matches(":disabled") || isOn("disabled")) && "disabled",
    element.matches("input[readonly], textarea[readonly]") && "read-only",
    element.matches("[type=file]") && "only the user can choose a file",
    element.matches(SECRET) && shownTextOf(element) && "filled in",
    isEditor(element) && element.querySelector(FORMATTED) && "what you change loses its pictures and formatting",
  ];
  const state = states.filter(Boolean).join(", ");
  // Of a choice that the page draws itself, its text.
  const isDrawnChoice = element.matches("[role=combobox]:not(input)");
  const isField = element.matches(VALUE_FIELD) || isEditor(element);
  const value = isField ? shownTextOf(element).trim() : isDrawnChoice ? textOf(element, "name") : "";
  return { state: state || undefined, value: value === name.trim() ? undefined : value || undefined };
}
