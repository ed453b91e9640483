import { INTERACTIVE } from "./controlsOnPage.page.ts";
import { type PageReading, type ReadText, textsIn, wordsOf } from "./readPage.page.ts";
import { HEADINGS, type Row } from "./rowsOf.page.ts";
import { restsOf } from "./tableRows.page.ts";

/** A control, or what else lies at a point. */
export interface InRow {
  element: Element;
  row: Row;
}

/** What its row says. Without one: all that stands under its heading, or on the whole page. */
export function wordsInRow({ element, row }: InRow, reading: PageReading): string {
  if (row.part) return wordsOf(textsOfRow(row.part, reading));
  const { texts, spans } = reading;
  const own = spans.get(element) ?? { from: 0, to: 0 };
  const headings = [...spans].flatMap(([it, span]) => (it.matches(HEADINGS) ? span.from : []));
  const above = headings.findLast((from) => from <= own.from);
  const next = headings.find((from) => from >= own.to);
  return wordsOf(above === undefined ? texts : texts.slice(above, next));
}

export const wordsAbove = ({ row }: InRow, reading: PageReading) => wordsOf(titlesOf(row, reading));

/** For the user and the model: the row, or the headings, apart from the control itself. */
export function wordsBeside({ element, row }: InRow, reading: PageReading): string {
  const own = new Set(textsIn(element, reading));
  const texts = [...titlesOf(row, reading), ...(row.part ? textsOfRow(row.part, reading) : [])];
  return wordsOf(texts.filter((text) => !own.has(text)));
}

/** By which it is known again, without what is typed or ticked there. */
export function tellingTexts({ element, row }: InRow, reading: PageReading, hasTitles: boolean): string[] {
  // A point may lie on a whole part of the page.
  const own = element.querySelector(INTERACTIVE) ? [] : textsIn(element, reading);
  const texts = row.part ? textsOfRow(row.part, reading) : own;
  const all = hasTitles ? [...titlesOf(row, reading), ...texts] : texts;
  return all.flatMap(({ kind, text }) => (kind === "value" ? [] : text));
}

const titlesOf = ({ titles }: Row, reading: PageReading) => titles.flatMap((it) => textsIn(it, reading));

function textsOfRow(part: Element, reading: PageReading): ReadText[] {
  return [part, ...restsOf(part, reading)].flatMap((it) => textsIn(it, reading));
}
