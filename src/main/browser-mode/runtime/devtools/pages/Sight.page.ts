import { reaches } from "./aiming.page.ts";
import { controlsOnPage } from "./controlsOnPage.page.ts";
import delay from "./delay.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { toldNameOf } from "./elementState.page.ts";
import { type Point, pageAddressOf, type SeenThing } from "./pageScriptTerms.ts";
import { isChoice, isWithin, type PageReading, readPage, textsIn, wordsBeside } from "./readPage.page.ts";
import { refusal } from "./refusal.page.ts";

/** Longer than the second in which a clock goes on. */
const CLOCK_MS = 1200;
const MOST_TOLD = 5;
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";
/** Stands behind a text that changes all the time. */
const GOES_ON = "↻";

interface SeenElement {
  element: Element;
  label: string;
  place: string;
  /** The part of the page that tells it from others of its name. One that is alone has the whole page. */
  part: { place: string; height: number };
  /** What else stands in its row, when others of its name have one, too. */
  row?: string;
}

/** By place. */
type Texts = Map<string, string>;

interface Change {
  place: string;
  before?: string;
  now?: string;
}

interface Found {
  element: Element;
  part: Element;
  reading: PageReading;
  changes: Change[];
}

const WHOLE_PAGE = "";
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
  /** The same for points of the last picture, or of this snapshot when there is none. With where each thing lay. */
  private picture: { page: Texts; spots: Set<string>; isTaken: boolean; isOfWholePage: boolean };
  /** By place, what was last found there instead of what had been seen, and how often that was something new. */
  private readonly restless: Map<string, { text?: string; times: number }>;
  private last: Found | undefined;

  static get latest(): Sight | undefined {
    return Reflect.get(document, KEY);
  }

  constructor(elements: Element[]) {
    const previous = Sight.latest?.isOfThisPage ? Sight.latest : undefined;
    this.restless = previous?.restless ?? new Map();
    const reading = readPage();
    this.picture = previous?.picture.isTaken ? previous.picture : pictureOf(reading);
    this.page = new Map(reading.texts);
    this.rows = new Map(reading.texts);
    const rows = rowsOf(controlsOnPage(), reading);
    this.elements = elements.map((element) => {
      const row = rows.get(element);
      const [part, height] = tellingPartOf(element, row, reading);
      return {
        element,
        label: labelOf(element),
        place: placeOf(element, reading),
        part: { place: placeOf(part, reading), height },
        row: height === row?.height ? wordsBeside(element, part, reading) : undefined,
      };
    });
    Reflect.set(document, KEY, this);
  }

  takePicture(isOfWholePage: boolean): void {
    this.picture = { ...pictureOf(readPage(), isOfWholePage), isTaken: true };
  }

  /** Where a point of the last picture lies on screen. One of the whole page may have to be scrolled to. */
  onScreen({ x, y }: Point): Point {
    if (!this.picture.isOfWholePage) return { x, y };
    const isInView = x >= scrollX && y >= scrollY && x < scrollX + innerWidth && y < scrollY + innerHeight;
    if (!isInView) scrollTo({ left: x - innerWidth / 2, top: y - innerHeight / 2, behavior: "instant" });
    return { x: x - scrollX, y: y - scrollY };
  }

  /** The element that was seen under this index. Fails when there is none by now. */
  async find(index: number, isPress: boolean): Promise<Element> {
    const seen = this.elements[index];
    if (!seen) throw refusal(`elementIndex ${index} not found`);
    this.requireThisPage();
    const isAlone = seen.part.place === WHOLE_PAGE;
    // A text in a wrong field does harm only once a button is pressed.
    const wanted = isAlone && !isPress ? { ...seen, part: { place: seen.place, height: 0 } } : seen;
    return this.recognise(wanted, isAlone ? this.page : this.rows, [`elementIndex ${index}`, "snapshot"]);
  }

  /** What lay there in the last picture. Fails when it is something else by now. */
  async findAt({ x, y }: Point): Promise<Element> {
    this.requireThisPage();
    const point = this.onScreen({ x, y });
    const element = document.elementFromPoint(point.x, point.y);
    if (!element) throw refusal(`nothing lies at ${x}, ${y}`);
    const reading = readPage();
    if (!this.picture.spots.has(spotOf(element, reading, this.picture.isOfWholePage))) {
      throw refusal(`what lay at ${x}, ${y} has moved since the last picture, and nothing was done; take a new one`);
    }
    const seen = { element, label: "", place: placeOf(element, reading), part: { place: WHOLE_PAGE, height: 0 } };
    return this.recognise(seen, this.picture.page, [`what lies at ${x}, ${y}`, "picture"]);
  }

  /** What was found last, as a person would know it again. */
  describeFound(): SeenThing {
    if (!this.last) return { name: "", beside: "" };
    const { element, part, reading } = this.last;
    const isTitled = (around: Element) => around.querySelector(HEADINGS) && wordsBeside(element, around, reading);
    const section = part === document.body ? (ancestorsOf(element).find(isTitled) ?? part) : part;
    const mark = (place: string, text: string) => (this.isRestless(place) ? `${text} ${GOES_ON}` : text);
    return { name: toldNameOf(element), beside: wordsBeside(element, section, reading, mark) };
  }

  /** Whether a press there would reach what was found last, with all that stood around it. */
  isAimedAt(target: EventTarget | null): boolean {
    if (!this.last || !reaches(target, this.last.element)) return false;
    const { part, reading } = this.last;
    const now = textsIn(part, readPage());
    // More may show as soon as the pointer is there.
    return [...textsIn(part, reading)].every(
      ([place, text]) => now.get(place) === text || this.isRestless(placeOf(part, reading) + place),
    );
  }

  /**
   * What the page does at once when the agent uses what it found is no news, but for other rows than that one's. After a
   * press only choices are none, and what the control itself says: with other words around it, it may be the next thing's.
   */
  noteAnswer(isPress: boolean): void {
    if (!this.last) return;
    const { part, reading } = this.last;
    const [before, after] = [new Map(reading.texts), new Map(readPage().texts)];
    const row = placeOf(part, reading);
    const own = placeOf(this.last.element, reading);
    const isNews = (place: string) =>
      isPress && !isWithin(place, own) && ![before.get(place), after.get(place)].every(isChoice);
    for (const place of new Set([...before.keys(), ...after.keys()])) {
      const text = after.get(place);
      if (before.get(place) === text || isNews(place)) continue;
      const isInRow = row !== WHOLE_PAGE && isWithin(place, row);
      for (const seen of [this.page, this.picture.page, isInRow && this.rows]) {
        if (seen && text === undefined) seen.delete(place);
        else if (seen && text) seen.set(place, text);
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
   * least has changed, and nothing may have but what changes all the time.
   */
  private async recognise(seen: SeenElement, texts: Texts, [name, look]: [string, string]): Promise<Element> {
    for (let earlier: Change[] | undefined; ; await delay(CLOCK_MS)) {
      const reading = readPage();
      // Whoever uses it says so.
      if (seen.element.isConnected && !reading.spans.has(seen.element)) return seen.element;
      const all = this.candidatesFor(seen, texts, reading);
      const own = all.find(({ element }) => element === seen.element);
      const fewest = Math.min(...all.map(({ changes }) => changes.length));
      const [best, ...equals] = all.filter(({ changes }) => changes.length === fewest);
      this.note(best?.changes ?? []);
      const isNews = ({ place }: Change) => !this.isRestless(place);
      const news = best?.changes.filter(isNews) ?? [];
      const isClear =
        fewest === 0 ? best === own || equals.length === 0 : equals.length === 0 && this.isToldApart(seen);
      if (best && isClear && news.length === 0) {
        this.settle(best, seen);
        return best.element;
      }
      // A clock has gone on after a second. Anything else has changed for good.
      const goesOn = ({ place, now }: Change) => !earlier || earlier.some((it) => it.place === place && it.now !== now);
      if (!best || !isClear || !news.every(goesOn)) {
        const change = own ? tellChange(seen, { ...own, changes: own.changes.filter(isNews) }) : "is gone";
        throw refusal(`${name} ${change}, and nothing was done; take a new ${look}`);
      }
      earlier = news;
    }
  }

  private settle(found: Found, { part }: SeenElement): void {
    // What stands still by now may change once, as everything does.
    for (const place of this.restless.keys()) {
      if (isWithin(place, part.place) && !found.changes.some((it) => it.place === place)) this.restless.delete(place);
    }
    this.last = found;
  }

  /** With what has changed around each. Those that aren't on show are left out. */
  private candidatesFor({ element, label, place, part }: SeenElement, texts: Texts, reading: PageReading): Found[] {
    const isWholePage = part.place === WHOLE_PAGE;
    const seen = [...texts].filter(([it]) => isWithin(it, part.place));
    const before = new Map(seen.map(([it, text]) => [it.slice(part.place.length), text]));
    const filled = this.filled.flatMap((field) => reading.spans.get(field)?.place ?? []);
    const namesakes = controlsOnPage().filter((it) => it !== element && label && labelOf(it) === label);
    return [element, ...namesakes].flatMap((candidate) => {
      const around = isWholePage ? document.body : above(candidate, part.height);
      if (!around || !reading.spans.has(candidate)) return [];
      const root = placeOf(around, reading);
      const hasSamePlace = placeOf(candidate, reading).slice(root.length) === place.slice(part.place.length);
      if (candidate !== element && !hasSamePlace) return [];
      const now = textsIn(around, reading);
      // A row with more in it is another one. A page only gets more to read.
      const changes = [...new Set([...before.keys(), ...(isWholePage ? [] : now.keys())])]
        .filter((it) => before.get(it) !== now.get(it) && !filled.some((field) => isWithin(root + it, field)))
        .map((it): Change => ({ place: part.place + it, before: before.get(it), now: now.get(it) }));
      // "Delete" may by now mean "Yes, delete".
      if (label && labelOf(candidate) !== label) changes.push({ place, before: label, now: labelOf(candidate) });
      return { element: candidate, part: around, reading, changes };
    });
  }

  /** Whether what doesn't change all the time was different in the other rows. */
  private isToldApart(seen: SeenElement): boolean {
    const steadyTextsOf = ({ part }: SeenElement) =>
      JSON.stringify(
        [...this.rows]
          .filter(([place]) => isWithin(place, part.place))
          .map(([place, text]) => [place.slice(part.place.length), text])
          .filter(([place]) => !this.isRestless(seen.part.place + place)),
      );
    const others = this.elements.filter(({ label, part }) => label === seen.label && part.place !== seen.part.place);
    return others.every((other) => steadyTextsOf(other) !== steadyTextsOf(seen));
  }

  private note(changes: Change[]): void {
    for (const { place, now: text } of changes) {
      const last = this.restless.get(place);
      if (!last || last.text !== text) this.restless.set(place, { text, times: (last?.times ?? 0) + 1 });
    }
  }

  private isRestless(place: string): boolean {
    return (this.restless.get(place)?.times ?? 0) > 2;
  }
}

const placeOf = (element: Element, { spans }: PageReading) => spans.get(element)?.place ?? WHOLE_PAGE;

function pictureOf(reading: PageReading, isOfWholePage = false) {
  const spots = [...reading.spans.keys()].map((element) => spotOf(element, reading, isOfWholePage));
  return { page: new Map(reading.texts), spots: new Set(spots), isTaken: false, isOfWholePage };
}

/** With its place in the page's tree: things of one size may have changed places. */
function spotOf(element: Element, reading: PageReading, isOfWholePage: boolean): string {
  const { left, top, width, height } = element.getBoundingClientRect();
  const [right, down] = isOfWholePage ? [scrollX, scrollY] : [0, 0];
  return JSON.stringify([placeOf(element, reading), ...[left + right, top + down, width, height].map(Math.round)]);
}

function tellChange({ place, row }: SeenElement, { element, part, reading, changes }: Found): string {
  if (changes.some((change) => isWithin(change.place, place))) return `is now ${JSON.stringify(nameOf(element))}`;
  const words = wordsBeside(element, part, reading);
  if (row !== undefined)
    return `now stands beside ${row === words ? "another picture or link" : JSON.stringify(words)}`;
  const told = changes.slice(0, MOST_TOLD).map(({ before, now }) => {
    return `${JSON.stringify(before)} is ${now ? `now ${JSON.stringify(now)}` : "gone"}`;
  });
  return `stands on a page that has changed: ${told.join(", ")}${changes.length > MOST_TOLD ? " and more" : ""}`;
}

interface Row {
  /** How far up the largest part of the page lies that holds no other of the element's name. */
  height: number;
  /** Those of all elements of that name. */
  all: Element[];
  isLikeAnother: boolean;
}

/** Of each element that has namesakes. */
function rowsOf(elements: Element[], reading: PageReading): Map<Element, Row> {
  const groups = [...Map.groupBy(elements, labelOf).values()].filter(({ length }) => length > 1);
  return new Map(
    groups.flatMap((namesakes) => {
      const counts = new Map<Element, number>();
      for (const above of namesakes.flatMap(ancestorsOf)) counts.set(above, (counts.get(above) ?? 0) + 1);
      const heights = namesakes.map((it) => ancestorsOf(it).filter((above) => counts.get(above) === 1).length);
      const all = namesakes.map((it, index) => above(it, heights[index] ?? 0) ?? it);
      const contents = all.map((row) => JSON.stringify([...textsIn(row, reading)]));
      const times = Map.groupBy(contents, (content) => content);
      return namesakes.map((it, index): [Element, Row] => [
        it,
        { height: heights[index] ?? 0, all, isLikeAnother: times.get(contents[index] ?? "")?.length !== 1 },
      ]);
    }),
  );
}

/** Where the rows have no element of their own, or are alike, what tells them apart lies further up. */
function tellingPartOf(
  element: Element,
  row: Row | undefined,
  { spans }: PageReading,
): [part: Element, height: number] {
  const lengthOf = (part: Element) => {
    const span = spans.get(part);
    return span ? span.to - span.from : 0;
  };
  for (let height = row?.height ?? Number.POSITIVE_INFINITY; row; height++) {
    const part = above(element, height);
    if (!part || part === document.body) break;
    const known = row.isLikeAnother ? row.all.filter((it) => part.contains(it)) : [element];
    if (lengthOf(part) > known.reduce((sum, it) => sum + lengthOf(it), 0)) return [part, height];
  }
  return [document.body, Number.POSITIVE_INFINITY];
}

function above(element: Element, height: number): Element | undefined {
  return height === 0 ? element : ancestorsOf(element)[height - 1];
}

function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) ancestors.push(above);
  return ancestors;
}
