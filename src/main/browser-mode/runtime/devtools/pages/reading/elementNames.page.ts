import { childrenOf, holdersOf, holds, isElement, isText } from "#shared/shownTree.page.ts";
import { shownPartOf } from "./aiming.page.ts";
import { BOX, isEditor } from "./controlsOnPage.page.ts";
import { SHOWS_VALUE, shownTextOf } from "./fieldValues.page.ts";
import { textOf } from "./textOf.page.ts";

export const MAX_NAME_LENGTH = 120;
const BUTTON_TYPES = ["submit", "button", "reset"];
const FIELDS = "input, textarea, select";
/** What tells one picture from another. Their ids are others in each row. */
const DRAWN = ["d", "points", "href", "src", "class"];

/** As a person would call it. A field without any name is told by what it holds. */
export function nameOf(element: Element): string {
  const isField = element.matches(FIELDS) || isEditor(element);
  const content = element.matches(SHOWS_VALUE) || isEditor(element) ? shownTextOf(element).trim() : "";
  const text = isField ? "" : textOf(element, "name");
  const label = givenNameOf(element) || text || labelTextOf(element) || (isField ? looseLabelOf(element) : "");
  // Many a hint only says "Please choose".
  const name = label || hintOf(element) || (isField ? "" : iconOf(element)) || content;
  const shown = shownPartOf(element);
  return (name || (shown === element ? "" : textOf(shown, "name"))).slice(0, MAX_NAME_LENGTH);
}

/** By which it is known again, also once something else is typed or chosen in it. */
export function labelOf(element: Element): string {
  const isButton = element instanceof HTMLInputElement && BUTTON_TYPES.includes(element.type);
  // A choice that a page draws has what is chosen there.
  const isField =
    element.matches(`${FIELDS}, [role=combobox]`) || (element instanceof HTMLElement && element.isContentEditable);
  const text = isField ? "" : textIn(element).replace(liveTextIn(element), "").replace(/\s+/g, " ").trim();
  return (
    givenNameOf(element) ||
    text ||
    // Of a field, jQuery Validate's message is a label, too.
    (element.id && element.matches(BOX) && labelTextOf(element)) ||
    hintOf(element) ||
    (isButton ? element.value : "") ||
    // What has no name is known by its picture, which may be a class of its own.
    Array.from(
      element.querySelectorAll("svg, svg *, img, i"),
      (it) => `<${DRAWN.map((name) => it.getAttribute(name))}>`,
    ).join("") ||
    iconOf(element).replace(/.+/, "<$&>")
  );
}

/** Ant Design's tabs tell screen readers their place while they have the focus. */
const liveTextIn = (element: Element) => element.querySelector("[aria-live]")?.textContent ?? "";

/** As `textContent`, but a component's button also has what that was given to show. */
function textIn(node: Node): string {
  if (!isElement(node)) return isText(node) ? node.data : "";
  return node.getRootNode() instanceof ShadowRoot ? childrenOf(node).map(textIn).join("") : node.textContent;
}

function givenNameOf(element: Element): string {
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  // A choice that a page draws itself often names itself, too, for what is chosen.
  const labels = ids.flatMap((id) =>
    id === element.id ? [] : (rootOf(element).getElementById(id)?.textContent?.trim() ?? []),
  );
  return element.getAttribute("aria-label") || labels.join(" ");
}

/** What stands in its labels, apart from the control itself. */
export function labelTextOf(element: Element): string {
  // Many a component has its field within, and its label beside it.
  const labels = holdersOf(element).flatMap((it) =>
    // Not each component tells its own.
    it.shadowRoot
      ? [...rootOf(it).querySelectorAll("label")].filter(({ control }) => control === it)
      : [...((it as Partial<HTMLInputElement>).labels ?? [])],
  );
  const parts = labels.flatMap(childrenOf).filter((part) => !(isElement(part) && holds(part, element)));
  const text = parts.map(textIn).join(" ").replace(/\s+/g, " ").trim();
  return text || labels.map(({ ariaLabel }) => ariaLabel ?? "").join(" ");
}

const rootOf = (element: Element) => element.getRootNode() as Document | ShadowRoot;

/** Many labels only stand beside their field. */
function looseLabelOf(field: Element): string {
  const around = field.parentElement?.closest(":has(label)");
  const fields = around?.querySelectorAll(`:is(${FIELDS}, [contenteditable]):not([type=hidden], [aria-hidden=true])`);
  // Layui and Chosen hide the real choice, and draw theirs right behind it.
  const real = field.closest("select + *")?.previousElementSibling;
  const isAlone = fields?.length === (real?.checkVisibility() === false ? 2 : 1);
  const label = around?.querySelector("label");
  return isAlone && label && !label.control ? label.textContent.replace(/\s+/g, " ").trim() : "";
}

/** Libraries call their pictures "lucide-trash" or "fa-solid fa-trash", or say it beside. No word of that is left out. */
function iconOf(button: Element): string {
  const title = button.querySelector("svg title")?.textContent.trim();
  const named = button.querySelector("[data-icon]")?.getAttribute("data-icon");
  const parts = [button, ...button.querySelectorAll("svg, use, i, span")];
  const classes = parts.map((it) => it.getAttribute("class") ?? it.getAttribute("href")).join(" ");
  const words = classes.matchAll(/\b(?:lucide|fa|bi|pi|mdi|ti|ri|icon|glyphicon)-([a-z][\w-]*)/gi);
  return title || named || Array.from(words, ([, word]) => word).join(" ");
}

const hintOf = (element: Element) =>
  // TDesign puts there what the field holds, once that has the focus.
  (element.getAttribute("placeholder") !== (element as HTMLInputElement).value &&
    element.getAttribute("placeholder")) ||
  element.getAttribute("alt") ||
  element.getAttribute("title") ||
  // Bootstrap moves it there as the pointer comes.
  element.getAttribute("data-original-title") ||
  // An editor may be all of a frame.
  (element === document.body && frameElement?.getAttribute("title")) ||
  "";
