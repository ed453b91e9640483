import type { SeenThing } from "@korvane/protocol";
import { ancestorsOf, closestShown, findAll } from "#shared/shownTree.page.ts";
import { freePointOf, innermostAt, reaches } from "../reading/aiming.page.ts";
import { controlOf, controlsOnPage, isChoice, OPTION, OVERLAY, partsOf } from "../reading/controlsOnPage.page.ts";
import { labelOf, nameOf } from "../reading/elementNames.page.ts";
import type { Point } from "../reading/pageAnswers.ts";
import { pageAddressOf } from "../reading/pageScriptTerms.ts";
import { boxOf, type PageReading, readAnew, readPage, textsIn } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { shownBy } from "../reading/shownBy.page.ts";
import { followTyping } from "../reading/whoTyped.page.ts";
import { type Meant, recognise } from "./recognise.page.ts";
import { headingsAbove, type Seen, seenIn, textsAround, wordsBeside } from "./seenControls.page.ts";

const MENU = "[role=menu], [role=menuitem], [role=listbox], [role=option]";
const KEY = Symbol.for("korvane.lastLook");

interface Picture {
  url: string;
  isWholePage: boolean;
  /** With the place of each thing. */
  reading: PageReading;
  /** Of the controls. */
  labels: Map<Element, string>;
}

/** The page as the agent last saw it. It is kept in the page, and goes with it. */
export class LastLook {
  readonly elements: Seen[];
  /** A text in the row of what the agent means. */
  beside = "";
  /** The parts of what the agent has pressed last, but for the entries of a menu or choice: that has opened it. */
  pressed: Element[] = LastLook.latest?.pressed ?? [];
  /** Where that was. */
  pressedIn: Element | null = LastLook.latest?.pressedIn ?? null;
  /** The field that the agent filled in last. */
  filled: Element | undefined;
  private readonly url = location.href;
  private picture: Picture | undefined = LastLook.latest?.picture;
  private found: { seen: Seen; meant: Meant } | undefined;
  /** Where it was by then. */
  private pressedAt: DOMRect | undefined;

  static get latest(): LastLook | undefined {
    return Reflect.get(document, KEY);
  }

  constructor(
    elements: Element[],
    readonly reading = readPage(),
    private readonly first = 0,
  ) {
    this.elements = elements.map(seenIn(reading));
    followTyping().unread.clear();
    // "Back" brings the very page again, and the agent knows its elements by the numbers of another by then. As long as it
    // listens, this keeps all that any function in here uses.
    if (!LastLook.latest) addEventListener("pagehide", () => Reflect.deleteProperty(document, KEY), { once: true });
    Reflect.set(document, KEY, this);
  }

  takePicture(isWholePage: boolean): void {
    const reading = readPage();
    for (const element of reading.spans.keys()) boxOf(element, reading);
    const labels = new Map(controlsOnPage().map((it) => [it, labelOf(it)]));
    this.picture = { url: location.href, isWholePage, reading, labels };
  }

  /** A frame that is like another may have taken its place, and has other numbers. */
  seen(index: number): Seen | undefined {
    return this.elements[index - this.first];
  }

  /** What a row says once the agent has written there is what it knows of it. A choice may have brought another one there. */
  noteFilled(field: Element): void {
    const row = field.matches("select") ? undefined : this.elements.find((it) => it.element === field)?.row?.box;
    for (const reading of [this.reading, this.picture?.reading]) if (reading) readAnew(row ?? field, reading);
  }

  /** What was seen under this index. */
  find(index: number, isPress: boolean): Element {
    const seen = this.seen(index);
    if (!seen) throw refusal(`elementIndex ${index} not found`);
    requirePage(this.url, "snapshot");
    // A text in a wrong field does harm only once a button is pressed. What is chosen, as a status, may be saved at once.
    const isMereText = !isPress && !seen.row && !seen.element.matches("select");
    const before = isMereText ? undefined : this.reading;
    return this.recognise({ seen, before, name: `elementIndex ${index}`, view: "snapshot" });
  }

  /** What lay there in the last picture. Fails when it is something else by now. */
  findAt({ x, y }: Point): Element {
    const { url = this.url, isWholePage, reading, labels }: Partial<Picture> = this.picture ?? {};
    requirePage(url, "picture");
    if (isWholePage) throw refusal("no point counts of a picture of the whole page; take one of the screen");
    const element = innermostAt({ x, y });
    if (!element) throw refusal(`nothing lies at ${x}, ${y}`);
    // While a menu is open, many pages let no press through to anything else. One there closes it.
    if (element === document.documentElement) {
      this.found = undefined;
      return element;
    }
    const before = reading?.boxes.get(element);
    const now = readPage();
    const isAt = (it: Element, { left, right, top, bottom }: DOMRect, view: PageReading) =>
      left <= x && x < right && top <= y && y < bottom && textsIn(it, view).length > 0;
    // Such as a message that lay over it. Behind a dialog, much may go.
    const hasGone = ([it, box]: [Element, DOMRect]) =>
      reading && isAt(it, box, reading) && !isAt(it, it.getBoundingClientRect(), now);
    const isSame = before && isSameBox(before, element.getBoundingClientRect());
    if (reading && (!isSame || (!closestShown(element, OVERLAY) && [...reading.boxes].some(hasGone)))) {
      throw refusal(`what lay at ${x}, ${y} has moved since the last picture, and nothing was done; take a new one`);
    }
    const control = controlOf(element);
    const seen = seenIn(now)(control);
    const seenThen = { ...seen, element, label: labels?.get(control) ?? seen.label };
    return this.recognise({ seen: seenThen, before: reading, name: `what lies at ${x}, ${y}`, view: "picture" });
  }

  /** What was found last, as a person would know it again. */
  tellFound(): SeenThing {
    if (!this.found) return { name: "", beside: "" };
    const { seen } = this.found;
    const reading = readPage();
    // A menu is about the row in which it was opened.
    const opener = closestShown(seen.element, MENU) && this.pressed[0];
    const about = opener?.isConnected ? seenIn(reading)(opener) : seen;
    const dialog = ancestorsOf(about.element).find(liesOverPage);
    const textsOfAll = (parts: Element[]) => parts.flatMap((it) => textsIn(it, reading));
    // Which order it is about, often only the page's title says: behind a dialog, or above the cards of that order.
    const title = textsOfAll(dialog || about.rows.length === 0 ? findAll("h1") : []);
    const headings = textsOfAll(dialog ? [dialog] : headingsAbove(about.element, reading));
    const itself = [seen.element, about.element];
    const words = wordsBeside(itself, [...title, ...textsAround(about, reading), ...headings], reading);
    // Under "Edit order", only the tab may say which one.
    const heading = title.find(({ text }) => document.title.includes(text))?.text;
    const beside = heading ? words.replace(heading, () => document.title) : words;
    const name = nameOf(seen.element);
    const control = controlOf(seen.element);
    const url = control instanceof HTMLAnchorElement ? control.href : undefined;
    return { name, beside, shows: shownBy(control), url, isChoice: isChoice(control) || undefined };
  }

  /** Fails when a press there would no longer reach what was found last. */
  requireAimedAt(target: EventTarget | null, isClick: boolean): void {
    if (!this.found) return;
    const { element: aimed } = this.found.seen;
    // As the button goes down, many a menu opens and lies over all else, and many a list takes what is chosen, and closes.
    if (isClick && (aimed.ariaExpanded === "true" || (aimed.matches(OPTION) && !freePointOf(aimed)))) return;
    const { name, view } = this.found.meant;
    const { element } = recognise(this.found.meant, this);
    this.pressedAt ??= element.getBoundingClientRect();
    if (!closestShown(element, MENU)) {
      this.pressed = partsOf(element);
      this.pressedIn = closestShown(element, OVERLAY);
    }
    if (reaches(target, element)) return;
    // Some pages act as the button goes down.
    throw refusal(
      `${name} moved away under the pointer, so no click may have come of it; take a new ${view} before you repeat it`,
    );
  }

  /** Fails when the agent's text no longer stands beside what was found last. What else has changed there may be its doing. */
  requireNamed(): void {
    const { seen, meant } = this.found ?? {};
    if (seen && meant && this.beside) recognise({ ...meant, seen, before: undefined }, this);
  }

  /** Where that point of what was found lies by now. A message that goes as its field is left moves the button below. */
  followed({ x, y }: Point): Point {
    const { found, pressedAt } = this;
    if (!found || !pressedAt) return { x, y };
    const { element } = found.seen;
    const now = element.getBoundingClientRect();
    const point = { x: x + now.x - pressedAt.x, y: y + now.y - pressedAt.y };
    return reaches(innermostAt(point), element) ? point : { x, y };
  }

  private recognise(meant: Meant): Element {
    this.found = this.pressedAt = undefined;
    const seen = recognise(meant, this);
    this.found = { seen, meant };
    return seen.element;
  }
}

function requirePage(url: string, view: string): void {
  if (pageAddressOf(location.href) === pageAddressOf(url)) return;
  throw refusal(`the tab has gone on to another address since the last ${view}; take a new one`);
}

/** Not the frame of a page, which may stay in place, too. */
const liesOverPage = (box: Element) =>
  box.matches(OVERLAY) || (getComputedStyle(box).position === "fixed" && !box.querySelector("nav, main"));

const isSameBox = (one: DOMRect, other: DOMRect) =>
  (["left", "top", "width", "height"] as const).every((side) => Math.round(one[side]) === Math.round(other[side]));
