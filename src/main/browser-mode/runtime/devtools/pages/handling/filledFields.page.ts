import { ancestorsOf, closestShown, findAll } from "#shared/shownTree.page.ts";
import { controlOf } from "../reading/controlsOnPage.page.ts";
import { MAX_NAME_LENGTH, nameOf } from "../reading/elementNames.page.ts";
import { stateOf } from "../reading/elementState.page.ts";
import { isSameText, shownTextOf } from "../reading/fieldValues.page.ts";
import { readPage, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { shownBy } from "../reading/shownBy.page.ts";
import { focusedElement } from "../reading/whoTyped.page.ts";
import { LastLook } from "../recognising/LastLook.page.ts";
import delay from "./delay.page.ts";

const KEY = Symbol.for("korvane.filled");
const OPENING_MS = 500;
const FOLLOWING_MS = 1500;
const PAUSE_MS = 50;
const SENDS =
  ":is(a:not([target=_blank i]), button, [type=submit], [type=button], [type=image], [role=button]):not([role]:not([role=button]), [aria-expanded], [aria-pressed])";

/** What the agent has typed and not yet sent, by field. */
export function filledFields(): Map<Element, string> {
  const known = Reflect.get(document, KEY);
  if (known) return known;
  const fields = new Map();
  // Without a button, the page only calculates with it.
  addEventListener("submit", ({ submitter }) => submitter && fields.clear(), true);
  Reflect.set(document, KEY, fields);
  return fields;
}

/** Whoever acts on this look has read what they hold. */
export function noteRead(fields: Element[]): void {
  for (const field of filledFields().keys()) if (fields.includes(field)) filledFields().set(field, shownTextOf(field));
}

/** What is chosen takes the place of what was typed to find it. */
export function noteChoice(pressed: Element): void {
  const focused = focusedElement();
  if (!closestShown(pressed, "[role=option], [aria-selected]")) return;
  if (focused) filledFields().delete(focused);
  if (LastLook.latest) LastLook.latest.filled = undefined;
}

/**
 * Many pages keep only what is chosen in the list that opens as one types. It is told once, unless the agent has looked since,
 * and since some keep any text. A form with one field is for a search.
 */
export function requireChosen(): void {
  const { latest } = LastLook;
  const field = latest?.filled;
  if (!latest || !field?.matches("[role=combobox][aria-expanded=true]") || shownBy(field) === "search") return;
  if (!shownTextOf(field) || field.closest("form")?.querySelectorAll("input:not([type=hidden])").length === 1) return;
  if (!findAll("[role=option]").some((it) => it.checkVisibility())) return;
  latest.filled = undefined;
  throw refusal(
    `nothing was sent: ${JSON.stringify(nameOf(field))} has opened a list for what you typed, and may keep only what is chosen there; take a new snapshot, or call it again if any text is right`,
  );
}

/**
 * What is highlighted in such a list, and so taken by Enter, unless it has what was typed. Many search a moment after the last
 * letter, and keep the old entries until then, or only then open their list.
 */
export async function otherTakenByEnter(field: Element | undefined): Promise<string | undefined> {
  const text = field ? shownTextOf(field).trim().toLowerCase() : "";
  const saysJustThat = (it: Element) => it.textContent.trim().toLowerCase() === text;
  for (let waited = 0; ; waited += PAUSE_MS) {
    const entry = document.getElementById(field?.getAttribute("aria-activedescendant") ?? "");
    const told = `${entry?.ariaLabel} ${entry?.textContent}`.toLowerCase();
    const isOther =
      entry &&
      (!text.split(/\s+/).every((it) => told.includes(it)) ||
        (!saysJustThat(entry) && findAll("[role=option]").some(saysJustThat)));
    const isClosed = waited < OPENING_MS && field?.matches("[role=combobox][aria-expanded=false]");
    if (!isOther && !isClosed) return undefined;
    if (waited > FOLLOWING_MS) return isOther ? entry.textContent : undefined;
    await delay(PAUSE_MS);
  }
}

export const sends = (pressed: Element) => controlOf(pressed).matches(SENDS);

/** As fields for recipients do, which are then empty beside it. A choice may have all of its list there, before, too. */
function isMadeTag(field: Element, text: string): boolean {
  const around = ancestorsOf(field).find((box) => box.textContent.trim()) ?? field;
  const timesIn = (reading = readPage()) => wordsOf(textsIn(around, reading)).split(text).length;
  return !shownTextOf(field) && timesIn() > timesIn(LastLook.latest?.reading);
}

/**
 * Before they are sent. Pages calculate some texts anew, or write them in their own way once their field is left: "10.00" may
 * by now be "94.90". It is told once, since that may be right.
 */
export function requireKept(entered?: Element): void {
  const changed = [...filledFields()].filter(
    ([field, text]) =>
      field !== entered && field.checkVisibility() && !isSameText(shownTextOf(field), text) && !isMadeTag(field, text),
  );
  if (changed.length === 0) return;
  for (const [field] of changed) filledFields().set(field, shownTextOf(field));
  const told = changed.map(([field]) => {
    const { value = "" } = stateOf(field, "");
    return { name: nameOf(field), value: value.slice(0, MAX_NAME_LENGTH) };
  });
  throw refusal(
    `the page has changed what you filled in, and nothing was sent: ${JSON.stringify(told)}; call it again only if that is right`,
  );
}
