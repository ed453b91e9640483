import { isEditor } from "./controlsOnPage.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { SECRET, shownTextOf, VALUE_FIELD } from "./fieldValues.page.ts";
import type { ElementState } from "./pageAnswers.ts";

const MAX_LENGTH = 120;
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
    element.matches("[type=file]") && "only the user can choose a file",
    element.matches(SECRET) && shownTextOf(element) && "filled in",
    isEditor(element) && element.querySelector(FORMATTED) && "typing loses its pictures and formatting",
  ];
  const known = {
    label: labelTextOf(element),
    state: states.filter(Boolean).join(", "),
    value: element.matches(VALUE_FIELD) || isEditor(element) ? shownIn(element).trim() : drawnChoiceOf(element),
  };
  const news = Object.entries(known).filter(([, text]) => text && text !== name.trim());
  return Object.fromEntries(news.map(([kind, text]) => [kind, kind === "value" ? text : text.slice(0, MAX_LENGTH)]));
}

/** For the user, who is asked about it. A box or a field may have no words of its own, and a choice all of its options'. */
export const toldNameOf = (element: Element) =>
  (!labelOf(element) && (labelTextOf(element) || (element instanceof HTMLSelectElement && shownIn(element)))) ||
  nameOf(element);

/** What stands in its labels, apart from the control itself. */
function labelTextOf(element: Element): string {
  const labels = "labels" in element && element.labels instanceof NodeList ? [...element.labels] : [];
  const texts = labels.flatMap((label) => [...label.childNodes]).filter((part) => !part.contains(element));
  return texts
    .map((part) => part.textContent ?? "")
    .join(" ")
    .replace(/\s+/g, " ")
    .trim();
}

function tickOf(element: Element): string {
  if (!(element instanceof HTMLInputElement) || !/^(checkbox|radio)$/.test(element.type)) {
    return element.getAttribute("aria-checked") ?? "";
  }
  return element.indeterminate ? "mixed" : String(element.checked);
}

/** Of a choice that the page draws itself. */
const drawnChoiceOf = (element: Element) =>
  element.matches("[role=combobox]:not(input)") ? (element.textContent ?? "").trim() : "";

function shownIn(field: Element): string {
  return field instanceof HTMLSelectElement
    ? [...field.selectedOptions].map(({ label }) => label).join(", ")
    : shownTextOf(field);
}
