import { BOX, showsItself } from "./controlsOnPage.page.ts";
import { editorLines } from "./editorLines.page.ts";
import { refusal } from "./refusal.page.ts";

const MAX_NAMED_OPTIONS = 30;
/** The inputs that make something else of typed characters, each with a value that it takes. */
const EXAMPLE_BY_TYPE: Record<string, string> = {
  number: "1234.5",
  date: "2025-12-31",
  time: "23:59",
  "datetime-local": "2025-12-31T23:59",
  month: "2025-12",
  week: "2025-W52",
  range: "50",
};
/** The inputs that nobody types into, by their type. */
export const ROLES_WITHOUT_TEXT: Record<string, string> = {
  button: "button",
  checkbox: "checkbox",
  color: "button",
  file: "button",
  image: "button",
  radio: "radio",
  range: "slider",
  reset: "button",
  submit: "button",
};

/** Nobody but the page is told what these hold. While a password is shown, its field is a plain one. */
const SECRETS = ["current-password", "cc-number", "cc-csc"];
export const SECRET = ["[type=password]", ...SECRETS.map((use) => `[autocomplete~="${use}" i]`)].join();
/** Also buttons, whose value is their text. */
export const SHOWS_VALUE = `:is(select, textarea, input:not([type=checkbox], [type=radio])):not(${SECRET})`;
export const VALUE_FIELD = `${SHOWS_VALUE}:not(${["button", "submit", "reset", "image", "file"].map((type) => `[type=${type}]`)})`;

type ValueField = HTMLInputElement | HTMLSelectElement;

export function takesWholeValue(element: Element): element is ValueField {
  return (
    element instanceof HTMLSelectElement || (element instanceof HTMLInputElement && element.type in EXAMPLE_BY_TYPE)
  );
}

/** Gives what the field should then show. Fails, and leaves it alone, when the text is no value of it. */
export function setWholeValue(field: ValueField, text: string, index: number): string {
  // Through the setter of the element's type: a framework that put its own on the element would miss the change.
  if (field instanceof HTMLSelectElement && field.multiple) {
    // As a look tells them. An option's own name may have a comma.
    const isOne = [...field.options].some(({ label }) => inOneLine(label) === inOneLine(text));
    const chosen = (isOne ? [text] : text.split(",")).map((it) => optionFor(field, it, index));
    for (const option of field.options) option.selected = chosen.includes(option);
  } else if (field instanceof HTMLSelectElement) {
    Reflect.set(HTMLSelectElement.prototype, "selectedIndex", optionFor(field, text, index).index, field);
  } else Reflect.set(HTMLInputElement.prototype, "value", valueFor(field, text, index), field);
  const shown = shownTextOf(field);
  for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  return shown;
}

/** As `aria-checked`. Element Plus says it only there, and leaves its unseen input as it was. On one on show, it may stay for ever. */
export function tickOf(element: Element): string {
  const { checked, indeterminate } = element as Partial<HTMLInputElement>;
  const told = element.getAttribute("aria-checked");
  if (told && !(element.matches(BOX) && showsItself(element as HTMLInputElement))) return told;
  const isTicked = checked !== undefined && (element.matches(BOX) || element.shadowRoot !== null);
  return indeterminate ? "mixed" : isTicked ? String(checked) : "";
}

export function shownTextOf(field: Element): string {
  if (field instanceof HTMLSelectElement) return Array.from(field.selectedOptions, ({ label }) => label).join(", ");
  // Also of the page around a frame, whose classes are others.
  return field.matches("input, textarea") ? (field as HTMLInputElement).value : editorLines(field);
}

/** A price field may add its currency and "00", group the digits, and write a comma for the point. */
export function isSameText(value: string, expected: string): boolean {
  const plain = (text: string) =>
    inOneLine(text.replace(/[\u200b\ufeff]/g, ""))
      .replace(/(?<=\d)(?:[,'’ ]|\.(?=[\d.]+,\d+\D*$))(?=\d{3}(?!\d))/g, "")
      .replace(/(?<=\d),(?=\d\d?[ \p{Sc}]*$)/u, ".")
      .replace(/(?<=\d)(?:\.00|(\.\d)0)(?=[ \p{Sc}]*$)/u, "$1");
  const wanted = plain(expected);
  // As one for a phone number or an IBAN does.
  const joined = value.replace(/[\s()]|(?<=\d)-(?=\d)/g, "");
  return [value, value.replace(/\p{Sc}/gu, ""), joined].some((held) => plain(held) === wanted);
}

/** Pages indent the lower options of a tree by blanks that don't break. */
const inOneLine = (text: string) => text.replace(/\s+/g, " ").trim();

function optionFor(select: HTMLSelectElement, text: string, index: number): HTMLOptionElement {
  const options = [...select.options].filter((option) => !option.matches(":disabled"));
  const wanted = inOneLine(text);
  const option =
    options.find(({ label }) => inOneLine(label) === wanted) ??
    options.find(({ value }) => value === wanted) ??
    options.find(({ label }) => inOneLine(label).toLowerCase() === wanted.toLowerCase());
  if (option) return option;
  throw refusal(`elementIndex ${index} has no option ${JSON.stringify(text)}; ${tellOptions(select)}`);
}

export function tellOptions({ options }: HTMLSelectElement): string {
  const labels = [...options].flatMap((it) => (it.matches(":disabled") ? [] : JSON.stringify(it.label)));
  return `its options include ${labels.slice(0, MAX_NAMED_OPTIONS).join(", ")}`;
}

/** The browser empties an input that is given what it can't take, so a spare one tries first. */
function valueFor({ type }: HTMLInputElement, text: string, index: number): string {
  // A slider makes its middle of that.
  const spare = { type: type === "range" ? "number" : type, value: text.trim() };
  const { value } = Object.assign(document.createElement("input"), spare);
  if (value) return value;
  throw refusal(`elementIndex ${index} is a ${type} field and takes a value like "${EXAMPLE_BY_TYPE[type]}"`);
}
