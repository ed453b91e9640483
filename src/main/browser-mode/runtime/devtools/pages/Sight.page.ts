import { reaches } from "./aiming.page.ts";
import { controlOf, controlsOnPage } from "./controlsOnPage.page.ts";
import delay from "./delay.page.ts";
import { labelOf, nameOf } from "./elementNames.page.ts";
import { toldNameOf } from "./elementState.page.ts";
import { PATIENCE_MS } from "./missesNext.page.ts";
import { type Point, pageAddressOf, type SeenThing } from "./pageScriptTerms.ts";
import {
  isChoice,
  isDrawing,
  isSpoken,
  isSwatch,
  isWithin,
  type PageReading,
  readPage,
  tellsMoment,
  wordsApartFrom,
  wordsBeside,
  wordsIn,
} from "./readPage.page.ts";
import { refusal } from "./refusal.page.ts";
import { noteSent, rewrittenFields } from "./rewrittenFields.page.ts";
import { ancestorsOf, hasMoved, movedRows, type Row, rowOf, rowsOf } from "./rowsOf.page.ts";
import { restsOf } from "./tableRows.page.ts";
import { SLOW_MS, Watch, type Watched } from "./Watch.page.ts";
import { followTyping } from "./whoTyped.page.ts";

/** Longer than the second in which a clock goes on. */
const CLOCK_MS = 1200;
const MOST_TOLD = 5;
/** Of what is loaded anew from time to time: before, meanwhile and after. */
const MOST_TEXTS = 3;
/** They shut off what lies behind them. A menu of a row may by now belong to another. */
const DIALOGS = "dialog:modal, [aria-modal=true]";
const SENDS =
  ":is(a, button, [type=submit], [type=button], [type=image], [role=button]):not([role]:not([role=button]), [aria-expanded], [aria-pressed])";
const TICKS = "[type=checkbox], [role=checkbox]";
const HEADINGS = "h1, h2, h3, h4, h5, h6, [role=heading]";

interface SeenElement {
  element: Element;
  label: string;
  place: string;
  row: Row;
  /** Where the dialog is in which it stands; otherwise the page. */
  dialog: string;
}

/** By place. */
type Texts = Map<string, string>;

interface Picture {
  url: string;
  texts: Texts;
  shows: "snapshot" | "screen" | "whole page";
  /** Where each thing lay. */
  spots: Map<Element, string>;
  /** It may be older than the look. */
  wasClicked: boolean;
}

/** The place is the one where it was seen. */
interface Change {
  place: string;
  before?: string;
  now?: string;
}

/** What is looked for, and all that was seen with it. */
interface Wanted {
  seen: SeenElement;
  texts: Texts;
  /** Its row in a list, whatever else counts. */
  listed: Row;
}

interface Found {
  element: Element;
  /** Before the press, which may rename it. */
  name: string;
  changes: Change[];
  reading: PageReading;
  /** Where the changes are that stand under another heading, or in another row. */
  elsewhere: ReadonlySet<string>;
  /** Any list on the page. */
  hasShifted: boolean;
}

/** What snapshot and text put between the page's own words, and what a model does that names several. */
const GAPS = /@?\[\d+|[\]·\n\t]| \/ |___/;
/** A new look would begin anew with what keeps changing. */
const NAME_IT = "if it is still what you mean, call it again with `beside` before you look again; otherwise ";
const WHOLE_PAGE = "";
const KEY = Symbol.for("korvane.sight");

/** The page as the agent last saw it. It is kept in the page, and goes with it. */
export class Sight {
  readonly elements: SeenElement[];
  /** The fields that the agent has filled in since. The page may write their texts in its own way. */
  readonly filled: Element[] = [];
  /** The rows in which the agent has pressed since: what changes there is its own doing. */
  private readonly used = new Set<Element>();
  private readonly url = location.href;
  private readonly rows: Texts;
  /** What stands where ticks in a list have changed the page, which may count them. Only further ticks expect it. */
  private readonly ticked = new Map<string, string | undefined>();
  /** What stands around elements that are alone of their name. */
  private readonly page: Texts;
  /** The same for points. It is that of this snapshot when there is no other. */
  private picture: Picture;
  /** What goes on changing, as the agent knows by this snapshot. */
  private readonly told: Map<string, Watched>;
  /** With where it lay when it was pressed. */
  private last: { wanted: Wanted; found: Found; pressedAt?: Point; changedBeside?: string } | undefined;
  /** To which answer of the model the present call belongs. It wrote all calls of one before it read what any had told. */
  step = 0;
  /** By which the agent tells what it means from what else may stand there. */
  beside = "";
  /** By anybody, since this look. The same dialog may then be open for something else. */
  private wasClicked = false;
  /**
   * The kinds of texts that refusals have told to go on elsewhere on the page, each with the step in which one did so first.
   * They are no news after a new look either.
   */
  private readonly heard: Map<string, number> = Sight.latest?.heard ?? new Map();

  static get latest(): Sight | undefined {
    return Reflect.get(document, KEY);
  }

  constructor(elements: Element[], reading = readPage()) {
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
      row: rows.get(element) ?? rowOf(document.body, WHOLE_PAGE),
      dialog: dialogOf(element, reading),
    }));
    if (!Sight.latest) Sight.listen();
    Reflect.set(document, KEY, this);
  }

  /** Once for all looks: a listener of each would keep it, with all that it has read. */
  private static listen(): void {
    followTyping();
    const noteClick = () => {
      const { latest } = Sight;
      if (latest) latest.wasClicked = latest.picture.wasClicked = true;
    };
    addEventListener("click", noteClick, { capture: true });
    // "Back" brings the very page again, and the agent knows its elements by the numbers of another by then.
    addEventListener("pagehide", () => Reflect.deleteProperty(document, KEY), { once: true });
  }

  /** What may be another text by the next click. */
  tellRestless(): string {
    const texts = [...this.told.keys()].flatMap((place) => {
      const text = this.page.get(place);
      return text && !isLook(place) ? (isSpoken(place) ? JSON.stringify(text) : "a picture or link") : [];
    });
    return listOf([...new Set(texts)]);
  }

  takePicture(shows: Picture["shows"]): void {
    this.picture = pictureOf(readPage(), shows);
  }

  /** The element that was seen under this index. Fails when there is none by now. */
  async find(index: number, isPress: boolean, patienceMs?: number): Promise<Element> {
    const seen = this.elements[index];
    if (!seen) throw refusal(`elementIndex ${index} not found`);
    requirePage(this.url, "snapshot");
    const { element, place, row } = seen;
    const isAlone = row.place === WHOLE_PAGE;
    // A text in a wrong field does harm only once a button is pressed. What is chosen, as a status, may be saved at once.
    const less = isAlone ? rowOf(element, place) : rowOf(row.part, row.place);
    const wanted = { ...seen, row: isPress || element.matches("select") ? row : less };
    const texts = isAlone ? this.page : this.rows;
    return this.recognise({ seen: wanted, texts, listed: row }, [`elementIndex ${index}`, "snapshot"], patienceMs);
  }

  /** What lay there in the last picture. Fails when it is something else by now. */
  async findAt({ x, y }: Point, patienceMs?: number): Promise<Element> {
    requirePage(this.picture.url, "picture");
    if (this.picture.shows === "whole page") {
      throw refusal(
        "the last picture shows the whole page, where no point counts, and nothing was done; take one of the screen",
      );
    }
    const element = document.elementFromPoint(x, y);
    if (!element) throw refusal(`nothing lies at ${x}, ${y}`);
    const reading = readPage();
    const { spots } = this.picture;
    const spot = spotOf(element, reading);
    const [lain] = [...spots].find(([, lay]) => lay === spot) ?? [];
    // A list may have moved things that say the same. What has gone was perhaps only drawn anew.
    if (!lain || (lain !== element && (lain.isConnected || spots.has(element)))) {
      throw refusal(`what lay at ${x}, ${y} has moved since the last picture, and nothing was done; take a new one`);
    }
    const row = rowOf(document.body, WHOLE_PAGE);
    const seen = { element, label: "", place: placeOf(element, reading), row, dialog: dialogOf(element, reading) };
    const control = controlOf(element);
    const listed = rowsOf([control], controlsOnPage(), reading).get(control) ?? row;
    return this.recognise(
      { seen, texts: this.picture.texts, listed },
      [`what lies at ${x}, ${y}`, "picture"],
      patienceMs,
    );
  }

  /** What was found last, as a person would know it again, and what changes all the time around it. */
  tellFound(): SeenThing {
    if (!this.last) return { name: "", beside: "" };
    const { row } = this.last.wanted.seen;
    const { element, changes, reading } = this.last.found;
    const part = row.place === WHOLE_PAGE ? sectionOf(element, reading) : row.part;
    const rests = restsOf(row.part).map((rest) => wordsIn(rest, reading));
    const beside = [...rests, wordsBeside(element, part, reading), row.titles];
    const changing = changes.flatMap((change) => (isSpoken(change.place) && change.now) || []).slice(0, MOST_TOLD);
    return {
      name: toldNameOf(element),
      beside: beside.filter(Boolean).join(" · "),
      ...(changing.length > 0 && { changing: changing.join(" · ") }),
    };
  }

  /** Whether a press there would reach what was found last, with all that stood around it and in the fields. */
  isAimedAt(target: EventTarget | null): boolean {
    if (!this.last || !reaches(target, this.last.found.element)) return false;
    this.last.pressedAt = this.last.found.element.getBoundingClientRect();
    if (rewrittenFields(this.last.found.element).length > 0) return false;
    const now = this.look(this.last.wanted);
    if (!now || hasMoved(this.last.wanted, now.reading) || this.goneOnBeside(this.last.wanted, now)) return false;
    // More may show as soon as the pointer is there, and in other colours.
    return now.changes.every(
      (change) => change.before === undefined || isLook(change.place) || this.isKnown(change, now),
    );
  }

  /** Where that point of what was pressed lies by now. A message that goes as its field is left moves the button below. */
  followed({ x, y }: Point): Point {
    const { found, pressedAt } = this.last ?? {};
    if (!found || !pressedAt) return { x, y };
    const now = found.element.getBoundingClientRect();
    const point = { x: x + now.x - pressedAt.x, y: y + now.y - pressedAt.y };
    return reaches(document.elementFromPoint(point.x, point.y), found.element) ? point : { x, y };
  }

  /** A filter works once its field is left, and may by now have drawn another order around the button that is held. */
  hasOtherRow(): boolean {
    if (!this.last) return false;
    const reading = readPage();
    return hasMoved(this.last.wanted, reading) || this.hasGoneOn(reading);
  }

  /** Whether what the agent has named no longer stands beside what was found. Notes what else has changed there by then. */
  hasGoneOn(reading?: PageReading): boolean {
    const now = this.last && this.beside ? this.look(this.last.wanted, reading) : undefined;
    if (!this.last || !now) return false;
    const news = this.newsBeside(this.last.wanted, now);
    const texts = news.inOwn.flatMap((change) => (isSpoken(change.place) && change.now) || []);
    this.last.changedBeside = listOf(texts);
    return this.goneOnBeside(this.last.wanted, now, news) !== "";
  }

  /** By the time of the press. What the agent has named may stand beside any order, and then only this tells which it was. */
  get changedBeside(): string | undefined {
    return this.last?.changedBeside || undefined;
  }

  /**
   * What the page does at once when the agent uses what it found is no news, but for other rows than that one's. After a
   * press only choices are none, and what the control itself says: with other words around it, it may be the next thing's.
   */
  noteAnswer(isPress: boolean): void {
    if (!this.last) return;
    const { row, element: seenElement } = this.last.wanted.seen;
    for (const part of isPress ? [row.part, ...restsOf(row.part)] : []) this.used.add(part);
    const { element, name, reading } = this.last.found;
    // A point has no row of its own.
    const sentFrom = this.elements.find((it) => it.element === controlOf(element))?.row ?? row;
    // What only chooses something may change what the fields hold.
    if (isPress && sends(element)) noteSent(name, sentFrom.part);
    const list = this.elements.find((it) => it.element === seenElement)?.row.rows ?? [];
    // A press before it has taken a row off the list, and the next one may have been drawn into this.
    const hasLost = !isPress && list.some(({ part }) => reading.spans.has(part) && !part.isConnected);
    const [before, after] = [new Map(reading.texts), new Map(readPage().texts)];
    const own = placeOf(element, reading);
    const around = new Set(row.around);
    const isNews = (place: string) =>
      isPress && !isWithin(place, own) && ![before.get(place), after.get(place)].every(isChoice);
    for (const place of new Set([...before.keys(), ...after.keys()])) {
      const text = after.get(place);
      if (before.get(place) === text) continue;
      // What has no row of its own stands beside all of them. A button may have drawn other things into these.
      const isBeside = () => isPress && !this.elements.some((it) => it.row.place && isWithin(place, it.row.place));
      const isInRow =
        !hasLost && (row.place === WHOLE_PAGE ? isBeside() : isWithin(place, row.place) || around.has(place));
      if (isInRow && element.matches(TICKS)) this.ticked.set(place, text);
      if (isNews(place)) continue;
      for (const texts of [this.page, this.picture.texts, isInRow && this.rows]) {
        if (texts && text === undefined) texts.delete(place);
        else if (texts && text) texts.set(place, text);
      }
    }
  }

  /** Pages draw other things into the same nodes. So all that the agent has seen around it has to be as it was. */
  private async recognise(wanted: Wanted, [name, view]: string[], patienceMs = PATIENCE_MS): Promise<Element> {
    this.last = undefined;
    const startedAt = performance.now();
    for (; ; await delay(CLOCK_MS)) {
      const found = this.look(wanted);
      if (!found) throw refusal(`${name} is gone, and nothing was done; take a new ${view}`);
      // Whoever uses it says so.
      if (!found.reading.spans.has(found.element)) return found.element;
      // However often the page does so, that is no clock.
      const isOther = hasMoved(wanted, found.reading);
      const news = found.changes.filter((change) => isOther || !this.isKnown(change, found));
      if (news.length === 0) {
        const goneOn = this.goneOnBeside(wanted, found);
        if (goneOn) {
          const [what, again] = this.beside
            ? [`${goneOn} and not ${JSON.stringify(this.beside)}`, ""]
            : [`what keeps changing, now ${goneOn}`, NAME_IT];
          throw refusal(`${name} stands beside ${what}, and nothing was done; ${again}take a new ${view}`);
        }
        this.last = { wanted, found };
        return found.element;
      }
      // What comes and goes in a moment is back after a second. What goes on slowly has to be seen doing so.
      const stands = ({ place }: Change) => {
        const stoodFor = performance.now() - (Watch.current.at(place)?.since ?? startedAt);
        return stoodFor >= (this.told.has(place) ? SLOW_MS : CLOCK_MS);
      };
      const goingOn = new Map(Watch.current.goingOn());
      // It may go on to ever new texts, of which the last snapshot knew too few.
      const isLate = performance.now() - startedAt + CLOCK_MS > patienceMs;
      const isUntold = isLate || news.every(({ place }) => goingOn.has(place) && !this.told.has(place));
      if (isOther || isUntold || news.some(stands)) {
        const told = oneOfEachKind(news);
        const change = tellChange(wanted.seen, { ...found, changes: told });
        const areElsewhere = news.every((change) => this.isElsewhere(change, found));
        const canGoOn = !isOther && areElsewhere && told.length <= MOST_TOLD;
        for (const kind of canGoOn ? told.flatMap(kindsIn) : [])
          this.heard.set(kind, this.heard.get(kind) ?? this.step);
        throw refusal(
          `${name} ${change}, and nothing was done; ${canGoOn ? NAME_IT : ""}take a new ${isUntold ? "snapshot" : view}`,
        );
      }
    }
  }

  /** A click may have brought the next order, and not only its number in a section of its own. */
  private isElsewhere(change: Change, { elsewhere, hasShifted }: Found): boolean {
    return elsewhere.has(change.place) && isMereText(change) && !hasShifted && !this.wasClicked;
  }

  /** With what has changed around it. */
  private look(wanted: Wanted, reading = readPage()): Found | undefined {
    Watch.current.note(reading);
    const { seen } = wanted;
    const { label, place } = seen;
    if (seen.element.isConnected) return this.compare(seen.element, seen.row, wanted, reading);
    // Some pages draw all of themselves anew, and nothing else may have changed then.
    const same = controlsOnPage().find((it) => placeOf(it, reading) === place && labelOf(it) === label);
    const { part: own, rows } = wanted.listed;
    // Where the row alone has gone, the next one moves up.
    if (!same || rows.some(({ part }) => part !== own && part.contains(same))) return undefined;
    const found = this.compare(same, rowOf(document.body, WHOLE_PAGE), { ...wanted, texts: this.page }, reading);
    if (seen.row.place === WHOLE_PAGE) return found;
    // What the agent has typed elsewhere, such as a search, may have drawn another row there.
    const inRow = this.compare(same, rowOf(seen.row.part, seen.row.place), { ...wanted, texts: this.rows }, reading);
    return { ...found, changes: [...found.changes, ...inRow.changes] };
  }

  private compare(element: Element, around: Row, { seen, texts, listed }: Wanted, reading: PageReading): Found {
    const { label, place } = seen;
    const control = controlOf(element);
    const own = control === element ? place : placeOf(control, reading);
    const row = onlyShows(control) ? rowOf(control, own) : around;
    const now = new Map(reading.texts);
    const filled = this.filled.flatMap((field) => reading.spans.get(field)?.place ?? []);
    const changes: Change[] = [];
    const wasClicked = texts === this.picture.texts ? this.picture.wasClicked : this.wasClicked;
    const hasTwin = listed.rows.some((it) => it.place !== listed.place && it.words === listed.words);
    const check = (was: string, where: string) => {
      const [before, text] = [texts.get(was), now.get(where)];
      if (before === text || filled.some((field) => isWithin(where, field))) return;
      // A dialog that still stands has nothing to do with what the page goes on showing behind it.
      if (tellsMoment(was) || (!wasClicked && !isWithin(was, seen.dialog))) return;
      // Icons and maps may change at any time. They only tell a row from others that say the same.
      if (isDrawing(was) && !(hasTwin && isWithin(was, listed.place))) return;
      changes.push({ place: was, before, now: text });
    };
    const span = reading.spans.get(row.part) ?? { place: row.place, from: 0, to: 0 };
    for (const it of texts.keys()) if (isWithin(it, row.place)) check(it, span.place + it.slice(row.place.length));
    // A row with more in it is another one. A page only gets more to read.
    for (const [it] of row.place === WHOLE_PAGE ? [] : reading.texts.slice(span.from, span.to)) {
      const was = row.place + it.slice(span.place.length);
      if (!texts.has(was)) check(was, it);
    }
    // On the way up from it, the places may have others by now.
    const [path, steps] = [stepsOf(row.place), stepsOf(span.place)];
    for (const it of row.around.filter((where) => texts.has(where))) {
      const own = stepsOf(it);
      const shared = path.findIndex((step, index) => step !== own[index]);
      check(it, [...steps.slice(0, steps.length - path.length + shared), ...own.slice(shared)].join(""));
    }
    // A list only gets and loses rows, as long as the page doesn't draw others into them.
    for (const other of row.rows.filter(({ part }) => part !== row.part && !this.used.has(part))) {
      const there = reading.spans.get(other.part);
      for (const it of there ? other.texts.filter((where) => texts.has(where)) : []) {
        check(it, there?.place + it.slice(other.place.length));
      }
    }
    // It may have been that one, of two that say the same.
    const twins = this.elements.filter(
      (it) => it.label === label && it.row.words === seen.row.words && it.row.titles === seen.row.titles,
    );
    const gone =
      row.rows.length > 0 ? twins.filter((it) => !it.element.isConnected && !this.used.has(it.row.part)) : [];
    changes.push(...gone.map((it) => ({ place: `${it.place}@label`, before: it.label })));
    // "Delete" may by now mean "Yes, delete".
    if (label && labelOf(element) !== label)
      changes.push({ place: `${place}@label`, before: label, now: labelOf(element) });
    const hasShifted = changes.length > 0 && this.hasShifted(changes, texts, reading);
    const elsewhere = this.elsewhereOf(element, changes, listed.rows, reading);
    return { element, name: labelOf(control), changes, reading, elsewhere, hasShifted };
  }

  private elsewhereOf(element: Element, changes: Change[], rows: Row["rows"], reading: PageReading): Set<string> {
    if (changes.length === 0) return new Set();
    const { texts, sources, spans } = reading;
    const said = texts.map(([, text]) => withoutNumbers(text));
    const changed = new Map(changes.map((change) => [change.place, change]));
    const lists = new Set(this.elements.map(({ row }) => row.rows));
    const parts = new Set([...lists].flatMap((rows) => rows.map(({ part }) => part)));
    const known = new Map<Element | null, boolean>();
    const isApart = (part: Element | null): boolean => {
      if (!part || part.contains(element)) return false;
      const isPart =
        known.get(part) ?? (parts.has(part) || part.querySelector(HEADINGS) !== null || isApart(part.parentElement));
      known.set(part, isPart);
      return isPart;
    };
    // A feed says the same with other numbers, too, which go on as well. Beside an order's number, earlier ones may stand.
    const isOneOfSeveral = (change: Change, holder: Element) => {
      const [, end] = endsOf(change);
      const kind = withoutNumbers(end);
      const side = [holder, ...ancestorsOf(holder)].findLast((it) => !it.contains(element)) ?? holder;
      const { from, to } = spans.get(side) ?? { from: 0, to: 0 };
      return texts.slice(from, to).some(([place, text], index) => {
        const hasGoneOn = (Watch.current.at(place)?.turns ?? 0) > 0;
        return hasGoneOn && said[from + index]?.endsWith(kind) && !text.endsWith(end);
      });
    };
    const found = texts.flatMap(([place], index) => {
      const [change, source] = [changed.get(place), sources[index]];
      const holder = source instanceof Text ? source.parentElement : source;
      // A heading may tell the order wherever it stands.
      if (!change || !holder || holder.closest(HEADINGS) || !isApart(holder)) return [];
      // What a row is about stands in it or above all of them.
      const isInOtherRow = rows.some(({ part }) => part.contains(holder));
      return isInOtherRow || isOneOfSeveral(change, holder) ? place : [];
    });
    return new Set(found);
  }

  /** Whether a list has drawn other things into its rows, and perhaps beneath its ticks. */
  private hasShifted(changes: Change[], texts: Texts, reading: PageReading): boolean {
    const lists = new Set(this.elements.map(({ row }) => row.rows));
    const moved = [...lists].flatMap((rows) => [...movedRows(rows, texts, reading)]);
    return moved.some((row) => changes.some(({ place }) => isWithin(place, row)));
  }

  /**
   * What has come into its row or section since, where ever new texts do. That may be a clock or the next order: only the
   * agent knows by which text it tells them. Nothing, while that still stands there.
   */
  private goneOnBeside(wanted: Wanted, found: Found, news = this.newsBeside(wanted, found)): string {
    const { own, changes, inOwn } = news;
    const { texts, listed } = wanted;
    const { place } = wanted.seen;
    const { element, reading } = found;
    if (!this.beside) return tellNow(inOwn.filter((change) => this.told.has(change.place)));
    const named = namesIn(this.beside);
    const rests = restsOf(listed.part);
    const others = listed.rows.flatMap(({ place: where, part }) =>
      where === listed.place || rests.some((rest) => rest.contains(part)) ? [] : part,
    );
    const otherRows = [...others, ...restsOf(...others)];
    // The snapshot tells a row without what the button itself says, and a page's text with it.
    const words = [otherRows, [...otherRows, element]].map((parts) => plainOf(wordsApartFrom(parts, reading)));
    const stands = (name: string) => words.some((text) => text.includes(name));
    const there = [...rests.map((rest) => wordsIn(rest, reading)), listed.words].filter(Boolean).join(" ");
    if (!named.every(stands)) return tellNow(inOwn) || JSON.stringify(there);
    // It may by now stand only where the last order is told.
    const isTold = (where: string) => isWithin(where, own) || listed.around.includes(where);
    const seen = [...texts].filter(([where]) => isSpoken(where) && !isWithin(where, place) && isTold(where));
    const before = seen.map(([, text]) => plainOf(text));
    const changed = new Map(changes.map((change) => [change.place, change]));
    const gone = seen.flatMap(([where], index) => {
      const change = changed.get(where);
      return change && named.some((name) => losesName(name, before, index, plainOf(change.now))) ? change : [];
    });
    return tellNow(gone);
  }

  /** What has changed around it, and in its row or section. */
  private newsBeside(wanted: Wanted, { element, changes: counting, reading }: Found, isAll = this.beside !== "") {
    const { seen, listed } = wanted;
    const own = listed.place === WHOLE_PAGE ? placeOf(sectionOf(element, reading), reading) : listed.place;
    // For a text, less counts, but what the agent has named has to stand there, too.
    const isLess = isAll && seen.row !== listed;
    const all = { ...wanted, seen: { ...seen, row: listed } };
    const changes = isLess ? this.compare(element, listed, all, reading).changes : counting;
    return { own, changes, inOwn: changes.filter((change) => isWithin(change.place, own)) };
  }

  /** It comes and goes, or has gone on to ever new texts, also since this look: what stands has come to its end. */
  private isKnown(change: Change, found: Found): boolean {
    const { place, now } = change;
    if (found.element.matches(TICKS) && this.ticked.has(place) && this.ticked.get(place) === now) return true;
    // Once the agent has heard that such texts change, it says by which it tells what it means.
    const hasHeard = kindsIn(change).every((kind) => (this.heard.get(kind) ?? this.step) !== this.step);
    if (this.beside && hasHeard && this.isElsewhere(change, found)) return true;
    const [told, watched] = [this.told.get(place), Watch.current.at(place)];
    if (!told || !watched) return false;
    const isEverNew = [...told.texts].filter(Boolean).length > MOST_TEXTS;
    return told.texts.has(now) || (isEverNew && watched.turns - told.turns > 1);
  }
}

export const sends = (pressed: EventTarget | null) => pressed instanceof Element && controlOf(pressed).matches(SENDS);

const isLook = (place: string) => isSwatch(place) || isDrawing(place);

/** Neither what a field holds, nor a tick, a link's address or a picture. */
const isMereText = ({ place }: Change) => !place.includes("@");

/**
 * What stands there from the change on: "Mia, 36 min ago" goes on like all that is so many minutes ago, and "Order 17"
 * doesn't.
 */
function endsOf({ before = "", now = "" }: Change): [before: string, now: string] {
  const [was, is] = [before.split(/(\d+)/), now.split(/(\d+)/)];
  const from = was.findIndex((piece, index) => piece !== is[index]);
  const endOf = (pieces: string[]) => {
    const rest = pieces.slice(from).join("");
    // A mere number says nothing without what stands before it.
    return /\p{L}/u.test(rest) ? rest : pieces.join("");
  };
  return [endOf(was), endOf(is)];
}

const withoutNumbers = (text: string) => text.replace(/\d+/g, "0");

const kindsIn = (change: Change) => endsOf(change).map(withoutNumbers);

/** Twenty clocks would hide the order that has changed with them. */
const oneOfEachKind = (changes: Change[]) =>
  [...Map.groupBy(changes, (it) => kindsIn(it).join()).values()].flatMap((all) => all.slice(0, 1));

/** A link opens what its address says, and a tab only shows something, whatever else stands on the page. */
const onlyShows = (control: Element) => control.matches("[role=tab]") || opensPage(control);

const opensPage = (control: Element) =>
  control instanceof HTMLAnchorElement &&
  control.protocol.startsWith("http") &&
  pageAddressOf(control.href) !== pageAddressOf(location.href);

function requirePage(url: string, view: string): void {
  if (pageAddressOf(location.href) === pageAddressOf(url)) return;
  throw refusal(`the tab has gone on to another address since the last ${view}; take a new one`);
}

/** Of a place in the page's tree. */
const stepsOf = (place: string) => place.match(/[/@][^/@]*/g) ?? [];

const placeOf = (element: Element, { spans }: PageReading) => spans.get(element)?.place ?? WHOLE_PAGE;

const dialogOf = (element: Element, reading: PageReading) =>
  placeOf(element.closest(DIALOGS) ?? document.body, reading);

/** What is under the nearest heading. */
function sectionOf(element: Element, reading: PageReading): Element {
  const isTitled = (around: Element) => around.querySelector(HEADINGS) && wordsBeside(element, around, reading);
  return ancestorsOf(element).find(isTitled) ?? document.body;
}

function pictureOf(reading: PageReading, shows: Picture["shows"]): Picture {
  const spots = new Map([...reading.spans.keys()].map((element) => [element, spotOf(element, reading)]));
  return { url: location.href, shows, texts: new Map(reading.texts), spots, wasClicked: false };
}

/** With its place in the page's tree: things of one size may have changed places. */
function spotOf(element: Element, reading: PageReading): string {
  const { left, top, width, height } = element.getBoundingClientRect();
  return JSON.stringify([placeOf(element, reading), ...[left, top, width, height].map(Math.round)]);
}

function tellChange({ place, row }: SeenElement, { element, changes, reading }: Found): string {
  if (changes.some((change) => isWithin(change.place, place))) return `is now ${JSON.stringify(nameOf(element))}`;
  const isOwn = row.place !== WHOLE_PAGE && row.part.contains(element);
  if (isOwn && changes.some((change) => isWithin(change.place, row.place))) {
    const words = wordsBeside(element, row.part, reading);
    return `now stands beside ${row.words === words ? "another picture or link" : JSON.stringify(words)}`;
  }
  const told = changes.map(({ place: where, before, now }) => {
    if (isDrawing(where)) return "a picture is another one";
    return `${JSON.stringify(before)} is ${now ? `now ${JSON.stringify(now)}` : "gone"}`;
  });
  return `stands on a page that has changed: ${listOf(told)}`;
}

const tellNow = (changes: Change[]) => listOf(changes.map(({ now = "" }) => JSON.stringify(now)));

/** What the agent tells a thing by. */
export const namesIn = (beside = "") => beside.split(GAPS).map(plainOf).filter(Boolean);

/** Pages write one text in several pieces, or in capitals. The snapshot marks raised cents and what is struck out. */
const plainOf = (text = "") => text.replace(/[\s^]|~~/g, "").toLowerCase();

/** Whether the texts say the name less often once another stands at that place. It may go over several of them. */
function losesName(name: string, texts: string[], index: number, now: string): boolean {
  // It has no more texts than letters.
  const from = Math.max(0, index - name.length);
  const near = texts.slice(from, index + name.length);
  const times = (all: string[]) => all.join("").split(name).length;
  return texts[index] === name || times(near.with(index - from, now)) < times(near);
}

const listOf = (told: string[]) => told.slice(0, MOST_TOLD).join(", ") + (told.length > MOST_TOLD ? " and more" : "");
