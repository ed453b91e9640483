import { reaches } from "./aiming.page.ts";
import { controlsOnPage } from "./controlsOnPage.page.ts";
import delay from "./delay.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { toldNameOf } from "./elementState.page.ts";
import { type Point, pageAddressOf, type SeenThing } from "./pageScriptTerms.ts";
import { isChoice, isSpoken, isWithin, type PageReading, readPage, wordsBeside } from "./readPage.page.ts";
import { refusal } from "./refusal.page.ts";
import { ancestorsOf, isWholePage, partAbove, type Row, rowsOf, WHOLE_PAGE } from "./rowsOf.page.ts";
import { SLOW_MS, Watch, type Watched } from "./Watch.page.ts";

/** Longer than the second in which a clock goes on. */
const CLOCK_MS = 1200;
const MOST_TOLD = 5;
/** Of what is loaded anew from time to time: before, meanwhile and after. */
const MOST_TEXTS = 3;
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";

interface SeenElement {
  element: Element;
  label: string;
  place: string;
  row: Row;
}

/** By place. */
type Texts = Map<string, string>;

interface Picture {
  texts: Texts;
  shows: "snapshot" | "screen" | "whole page";
  /** Where each thing lay. */
  spots: Set<string>;
}

/** The place is the one where it was seen. */
interface Change {
  place: string;
  before?: string;
  now?: string;
}

/** What is looked for, by which part of the page, as that was seen. */
interface Wanted {
  seen: SeenElement;
  row: Row;
  texts: Texts;
}

interface Found {
  element: Element;
  changes: Change[];
}

const KEY = Symbol.for("korvane.sight");

/** The page as the agent last saw it. It is kept in the page, and goes with it. */
export class Sight {
  readonly elements: SeenElement[];
  /** The fields that the agent has filled in since. The page may write their texts in its own way. */
  readonly filled: Element[] = [];
  private readonly url = location.href;
  private readonly rows: Texts;
  /** What stands around elements that are alone of their name. */
  private readonly page: Texts;
  /** The same for points. It is that of this snapshot when there is no other. */
  private picture: Picture;
  /** What goes on changing, as the agent knows by this snapshot. */
  private readonly told: Map<string, Watched>;
  private last: { wanted: Wanted; reading: PageReading; found: Found } | undefined;

  static get latest(): Sight | undefined {
    return Reflect.get(document, KEY);
  }

  constructor(elements: Element[]) {
    const reading = readPage();
    this.page = new Map(reading.texts);
    this.rows = new Map(reading.texts);
    const picture = Sight.latest?.picture;
    this.picture = picture && picture.shows !== "snapshot" ? picture : pictureOf(reading, "snapshot");
    Watch.current.note(reading);
    this.told = new Map(Watch.current.goingOn());
    void Watch.current.goOn();
    const rows = rowsOf(elements, controlsOnPage(), reading);
    this.elements = elements.map((element) => ({
      element,
      label: labelOf(element),
      place: placeOf(element, reading),
      row: rows.get(element) ?? WHOLE_PAGE,
    }));
    Reflect.set(document, KEY, this);
  }

  /** What may be another text by the next click. */
  tellRestless(): string {
    const texts = [...this.told.keys()].flatMap((place) => {
      const text = this.page.get(place);
      return text ? (isSpoken(place) ? JSON.stringify(text) : "a picture or link") : [];
    });
    return listOf([...new Set(texts)]);
  }

  takePicture(shows: Picture["shows"]): void {
    this.picture = pictureOf(readPage(), shows);
  }

  /** The element that was seen under this index. Fails when there is none by now. */
  async find(index: number, isPress: boolean): Promise<Element> {
    const seen = this.elements[index];
    if (!seen) throw refusal(`elementIndex ${index} not found`);
    this.requireThisPage();
    const { place, row } = seen;
    // A text in a wrong field does harm only once a button is pressed.
    const less = isWholePage(row) ? { ...WHOLE_PAGE, place, height: 0 } : { ...row, above: [], titles: "" };
    const look = isWholePage(row) ? this.page : this.rows;
    return this.recognise(seen, isPress ? row : less, look, [`elementIndex ${index}`, "snapshot"]);
  }

  /** What lay there in the last picture. Fails when it is something else by now. */
  async findAt({ x, y }: Point): Promise<Element> {
    this.requireThisPage();
    if (this.picture.shows === "whole page") {
      throw refusal(
        "the last picture shows the whole page, where no point counts, and nothing was done; take one of the screen",
      );
    }
    const element = document.elementFromPoint(x, y);
    if (!element) throw refusal(`nothing lies at ${x}, ${y}`);
    const reading = readPage();
    if (!this.picture.spots.has(spotOf(element, reading))) {
      throw refusal(`what lay at ${x}, ${y} has moved since the last picture, and nothing was done; take a new one`);
    }
    const seen = { element, label: "", place: placeOf(element, reading), row: WHOLE_PAGE };
    return this.recognise(seen, WHOLE_PAGE, this.picture.texts, [`what lies at ${x}, ${y}`, "picture"]);
  }

  /** What was found last, as a person would know it again, and what changes all the time around it. */
  tellFound(): SeenThing {
    if (!this.last) return { name: "", beside: "" };
    const { wanted, reading, found } = this.last;
    const { row } = wanted;
    const { element, changes } = found;
    const beside = row.isOwn
      ? [wordsBeside(element, partAbove(element, row), reading), row.titles]
      : [row.words || wordsBeside(element, sectionOf(element, reading), reading)];
    const changing = changes.flatMap((change) => (isSpoken(change.place) && change.now) || []).slice(0, MOST_TOLD);
    return {
      name: toldNameOf(element),
      beside: beside.filter(Boolean).join(" · "),
      ...(changing.length > 0 && { changing: changing.join(" · ") }),
    };
  }

  /** Whether a press there would reach what was found last, with all that stood around it. */
  isAimedAt(target: EventTarget | null): boolean {
    if (!this.last || !reaches(target, this.last.found.element)) return false;
    const [now] = this.compare([this.last.found.element], this.last.wanted, readPage());
    // More may show as soon as the pointer is there.
    return now?.changes.every((change) => change.before === undefined || this.isKnown(change)) ?? false;
  }

  /**
   * What the page does at once when the agent uses what it found is no news, but for other rows than that one's. After a
   * press only choices are none, and what the control itself says: with other words around it, it may be the next thing's.
   */
  noteAnswer(isPress: boolean): void {
    if (!this.last) return;
    const { wanted, reading, found } = this.last;
    const { seen } = wanted;
    const [before, after] = [new Map(reading.texts), new Map(readPage().texts)];
    const own = placeOf(found.element, reading);
    const above = new Set(seen.row.above);
    const isNews = (place: string) =>
      isPress && !isWithin(place, own) && ![before.get(place), after.get(place)].every(isChoice);
    for (const place of new Set([...before.keys(), ...after.keys()])) {
      const text = after.get(place);
      if (before.get(place) === text || isNews(place)) continue;
      const isInRow = !isWholePage(seen.row) && (isWithin(place, seen.row.place) || above.has(place));
      for (const texts of [this.page, this.picture.texts, isInRow && this.rows]) {
        if (texts && text === undefined) texts.delete(place);
        else if (texts && text) texts.set(place, text);
      }
    }
  }

  private get isOfThisPage(): boolean {
    return pageAddressOf(location.href) === pageAddressOf(this.url);
  }

  private requireThisPage(): void {
    if (this.isOfThisPage) return;
    throw refusal("the tab has gone on to another address since it was last looked at; take a new snapshot");
  }

  /**
   * Pages draw other things into the same nodes, and the same things into new ones. So it is the element around which the
   * least has changed, and nothing may have but what the agent knows to change all the time.
   */
  private async recognise(seen: SeenElement, row: Row, texts: Texts, [name, view]: [string, string]): Promise<Element> {
    this.last = undefined;
    const wanted = { seen, row, texts };
    const startedAt = performance.now();
    for (; ; await delay(CLOCK_MS)) {
      const reading = readPage();
      // Whoever uses it says so.
      if (seen.element.isConnected && !reading.spans.has(seen.element)) return seen.element;
      Watch.current.note(reading);
      const namesakes = controlsOnPage().filter(
        (it) => it !== seen.element && seen.label && labelOf(it) === seen.label,
      );
      const all = this.compare([seen.element, ...namesakes], wanted, reading);
      const own = all.find(({ element }) => element === seen.element);
      const fewest = Math.min(...all.map(({ changes }) => changes.length));
      const [best, ...equals] = all.filter(({ changes }) => changes.length === fewest);
      const isNews = (change: Change) => !this.isKnown(change);
      const news = best?.changes.filter(isNews) ?? [];
      const isClear =
        fewest === 0 ? best === own || equals.length === 0 : equals.length === 0 && this.isToldApart(seen, row);
      if (best && isClear && news.length === 0) {
        this.last = { wanted, reading, found: best };
        return best.element;
      }
      // What comes and goes in a moment is back after a second. What goes on slowly has to be seen doing so.
      const stands = ({ place }: Change) => {
        const stoodFor = performance.now() - (Watch.current.at(place)?.at ?? startedAt);
        return stoodFor >= (this.told.has(place) ? SLOW_MS : CLOCK_MS);
      };
      const goingOn = new Map(Watch.current.goingOn());
      const isUntold = news.every(({ place }) => goingOn.has(place) && !this.told.has(place));
      if (!best || !isClear || isUntold || news.some(stands)) {
        const change = own ? tellChange(seen, own, own.changes.filter(isNews), reading) : "is gone";
        throw refusal(`${name} ${change}, and nothing was done; take a new ${isUntold ? "snapshot" : view}`);
      }
    }
  }

  /** With what has changed around each. Those that aren't on show are left out. */
  private compare(candidates: Element[], { seen, row, texts }: Wanted, reading: PageReading): Found[] {
    const { element, label, place } = seen;
    const now = new Map(reading.texts);
    const filled = this.filled.flatMap((field) => reading.spans.get(field)?.place ?? []);
    const above = new Set(row.above);
    const path = stepsOf(row.place);
    const known = [...texts].flatMap(([it, before]) => {
      if (!isWithin(it, row.place) && !above.has(it)) return [];
      const steps = stepsOf(it);
      const shared = path.findIndex((step, index) => step !== steps[index]);
      const height = shared < 0 ? 0 : path.length - shared;
      return { place: it, before, height, rest: steps.slice(path.length - height).join("") };
    });
    return candidates.flatMap((candidate) => {
      const span = reading.spans.get(partAbove(candidate, row));
      if (!span || !reading.spans.has(candidate)) return [];
      if (candidate !== element && span.place + place.slice(row.place.length) !== placeOf(candidate, reading))
        return [];
      const around = stepsOf(span.place);
      const roots = path.map((_step, height) => around.slice(0, around.length - height).join(""));
      const changes = known.flatMap(({ height, rest, ...change }): Change | [] => {
        const where = (roots[height] ?? "") + rest;
        const text = now.get(where);
        return text === change.before || filled.some((field) => isWithin(where, field)) ? [] : { ...change, now: text };
      });
      // A row with more in it is another one. A page only gets more to read.
      for (const [it, text] of isWholePage(row) ? [] : reading.texts.slice(span.from, span.to)) {
        const seenAt = row.place + it.slice(span.place.length);
        const isFilled = filled.some((field) => isWithin(it, field));
        if (!texts.has(seenAt) && !isFilled) changes.push({ place: seenAt, now: text });
      }
      // "Delete" may by now mean "Yes, delete".
      if (label && labelOf(candidate) !== label) changes.push({ place, before: label, now: labelOf(candidate) });
      return { element: candidate, changes };
    });
  }

  /** Whether the other rows differed in more than what changes all the time. */
  private isToldApart({ label }: SeenElement, row: Row): boolean {
    if (isWholePage(row)) return true;
    const steadyTextsOf = (it: Row) => {
      const inRow = [...this.rows].filter(([place]) => isWithin(place, it.place));
      const own = inRow.map(([place, text]) => [place.slice(it.place.length), text] as const);
      const steady = own.filter(([place]) => !this.told.has(row.place + place));
      return JSON.stringify([steady, it.above.flatMap((place) => (this.told.has(place) ? [] : this.rows.get(place)))]);
    };
    const others = this.elements.filter((it) => it.label === label && it.row.place !== row.place);
    return others.every((other) => steadyTextsOf(other.row) !== steadyTextsOf(row));
  }

  /** It comes and goes, or has gone on to ever new texts, also since this look: what stands has come to its end. */
  private isKnown({ place, now }: Change): boolean {
    const [told, watched] = [this.told.get(place), Watch.current.at(place)];
    if (!told || !watched) return false;
    const isEverNew = [...told.texts].filter(Boolean).length > MOST_TEXTS;
    return told.texts.has(now) || (isEverNew && watched.turns - told.turns > 1);
  }
}

/** Of a place in the page's tree. */
const stepsOf = (place: string) => place.match(/[/@][^/@]*/g) ?? [];

const placeOf = (element: Element, { spans }: PageReading) => spans.get(element)?.place ?? WHOLE_PAGE.place;

/** What is under the nearest heading. */
function sectionOf(element: Element, reading: PageReading): Element {
  const isTitled = (around: Element) => around.querySelector(HEADINGS) && wordsBeside(element, around, reading);
  return ancestorsOf(element).find(isTitled) ?? document.body;
}

function pictureOf(reading: PageReading, shows: Picture["shows"]): Picture {
  const spots = [...reading.spans.keys()].map((element) => spotOf(element, reading));
  return { shows, texts: new Map(reading.texts), spots: new Set(spots) };
}

/** With its place in the page's tree: things of one size may have changed places. */
function spotOf(element: Element, reading: PageReading): string {
  const { left, top, width, height } = element.getBoundingClientRect();
  return JSON.stringify([placeOf(element, reading), ...[left, top, width, height].map(Math.round)]);
}

function tellChange({ place, row }: SeenElement, { element }: Found, changes: Change[], reading: PageReading): string {
  if (changes.some((change) => isWithin(change.place, place))) return `is now ${JSON.stringify(nameOf(element))}`;
  if (row.isOwn && changes.some((change) => isWithin(change.place, row.place))) {
    const words = wordsBeside(element, partAbove(element, row), reading);
    return `now stands beside ${row.words === words ? "another picture or link" : JSON.stringify(words)}`;
  }
  const told = changes.map(({ before, now }) => {
    return `${JSON.stringify(before)} is ${now ? `now ${JSON.stringify(now)}` : "gone"}`;
  });
  return `stands on a page that has changed: ${listOf(told)}`;
}

const listOf = (told: string[]) => told.slice(0, MOST_TOLD).join(", ") + (told.length > MOST_TOLD ? " and more" : "");
