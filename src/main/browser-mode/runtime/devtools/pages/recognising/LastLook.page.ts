import type { SeenThing } from "@korvane/protocol";
import { ancestorsOf, closestShown, holdersOf, isElement } from "#shared/shownTree.page.ts";
import { innermostAt, reaches } from "../reading/aiming.page.ts";
import { CHOICES, controlOf, LEADS_ON, OPENS_PART, OVERLAY, PAGES, SEARCHES } from "../reading/controlsOnPage.page.ts";
import { nameOf } from "../reading/elementNames.page.ts";
import type { Point } from "../reading/pageAnswers.ts";
import { pageAddressOf } from "../reading/pageScriptTerms.ts";
import { boxOf, type PageReading, type ReadText, readPage, textsIn, wordsOf } from "../reading/readPage.page.ts";
import { refusal } from "../reading/refusal.page.ts";
import { roleOf } from "../reading/roleOf.page.ts";
import { followTyping } from "../reading/whoTyped.page.ts";
import { type Meant, recognise } from "./recognise.page.ts";
import { headingsAbove, type Seen, seenAmong, textsBeside } from "./seenControls.page.ts";

const OPEN = "[aria-haspopup][aria-expanded=true]";
const KEY = Symbol.for("korvane.lastLook");

interface Picture {
  url: string;
  isWholePage: boolean;
  /** With the place of each thing. */
  reading: PageReading;
}

/** The page as the agent last saw it. It is kept in the page, and goes with it. */
export class LastLook {
  readonly elements: Seen[];
  /** A text in the row of what the agent means. */
  beside = "";
  /** What its fields hold since the agent has filled them in. */
  readonly filledIn = new Map<Element, ReadText[]>();
  /** The rows in which it has pressed something. */
  readonly pressedIn = new Set<Seen["row"]>();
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
    private readonly reading = readPage(),
    private readonly first = 0,
    controls?: Element[],
  ) {
    this.elements = seenAmong(elements, controls);
    followTyping().unread.clear();
    // "Back" brings the very page again, and the agent knows its elements by the numbers of another by then.
    if (!LastLook.latest) addEventListener("pagehide", () => Reflect.deleteProperty(document, KEY), { once: true });
    Reflect.set(document, KEY, this);
  }

  takePicture(isWholePage: boolean): void {
    const reading = readPage();
    for (const element of reading.spans.keys()) boxOf(element, reading);
    this.picture = { url: location.href, isWholePage, reading };
  }

  /** A frame that is like another may have taken its place, and has other numbers. */
  seen(index: number): Seen | undefined {
    return this.elements[index - this.first];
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
    const { url = this.url, isWholePage, reading }: Partial<Picture> = this.picture ?? {};
    requirePage(url, "picture");
    if (isWholePage) {
      throw refusal(
        "the last picture shows the whole page, where no point counts, and nothing was done; take one of the screen",
      );
    }
    const element = innermostAt({ x, y });
    if (!element) throw refusal(`nothing lies at ${x}, ${y}`);
    // While a menu is open, many pages let no press through to anything else. One there closes it.
    if (element === document.documentElement) {
      this.found = undefined;
      return element;
    }
    const before = reading?.boxes.get(element);
    if (reading && !(before && isSameBox(before, element.getBoundingClientRect()))) {
      throw refusal(`what lay at ${x}, ${y} has moved since the last picture, and nothing was done; take a new one`);
    }
    const now = readPage();
    if (reading && hasMovedText(element, reading, now)) {
      throw refusal(`what lay at ${x}, ${y} stands elsewhere by now, and nothing was done; take a new picture`);
    }
    const control = controlOf(element);
    // Plain boxes, too, are told from those that are made as they are.
    const isLike = (it: Element) =>
      it.localName === control.localName && it.childElementCount === control.childElementCount;
    const [seen] = seenAmong([control], [...now.spans.keys()].filter(isLike));
    if (!seen) return element;
    return this.recognise({
      seen: { ...seen, element },
      before: reading,
      name: `what lies at ${x}, ${y}`,
      view: "picture",
    });
  }

  /** What was found last, as a person would know it again. */
  tellFound(): SeenThing {
    if (!this.found) return { name: "", beside: "" };
    const { seen } = this.found;
    // A menu is about the row in which it was opened.
    const opener = seen.element.closest("[role=menu]") && [...document.querySelectorAll(OPEN)].at(-1);
    const [about = seen] = opener ? seenAmong([opener]) : [];
    const dialog = ancestorsOf(about.element).find(liesOverPage);
    // While a list has one row, the box in it that tells one control from its like may be all that is known of that.
    const line = closestShown(about.element, "[role=row], tr:not(:has(table))") ?? [];
    const headings = [line, dialog ?? headingsAbove(about.element)].flat();
    // Which order it is about, often only the page's title says: behind a dialog, or above the cards of that order.
    const title = dialog || !about.row ? document.querySelectorAll("h1") : [];
    const reading = readPage();
    const texts = textsBeside(about, reading, headings, [...title]);
    // An empty field's hint says nothing of what it is about.
    const beside = wordsOf(texts.filter((it) => it.kind !== "placeholder" && !isSaidAgain(it, reading)));
    const control = controlOf(seen.element);
    const url = control instanceof HTMLAnchorElement ? control.href : undefined;
    const isChoice = control.matches(CHOICES) || undefined;
    return { name: nameOf(seen.element), beside, shows: shownBy(control), url, isChoice };
  }

  /** Fails when a press there would no longer reach what was found last. */
  requireAimedAt(target: EventTarget | null, isClick: boolean): void {
    if (!this.found) return;
    // Many menus and choices open as the button goes down, and lie over all else by the time of the click.
    if (isClick && this.found.seen.element.ariaExpanded === "true") return;
    const { name, view } = this.found.meant;
    const { element, row } = recognise(this.found.meant, this);
    this.pressedAt ??= element.getBoundingClientRect();
    this.pressedIn.add(row);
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

/** Some pages fill their rows anew, and another customer's name lies in the same box. */
function hasMovedText(element: Element, before: PageReading, now: PageReading): boolean {
  const inOneLine = (texts: ReadText[]) => `\n${texts.map(({ text }) => text).join("\n")}\n`;
  const around = ({ texts, spans }: PageReading) => {
    const { from, to } = spans.get(element) ?? { from: 0, to: 0 };
    return inOneLine(texts.toSpliced(from, to - from));
  };
  const [had, has] = [inOneLine(textsIn(element, before)), inOneLine(textsIn(element, now))];
  return had !== has && (around(before).includes(has) || around(now).includes(had));
}

/** As many tooltips, which repeat what stands there. */
function isSaidAgain(text: ReadText, reading: PageReading): boolean {
  const inside = isElement(text.source) ? textsIn(text.source, reading) : [];
  return wordsOf(inside.slice(inside.indexOf(text) + 1)).includes(text.text);
}

function shownBy(control: Element): SeenThing["shows"] {
  const role = roleOf(control);
  const { form, type } = control as Partial<HTMLButtonElement>;
  if (control.matches(SEARCHES)) return "search";
  // It may say that it opens a dialog, and put something into the cart before.
  if (form && type === "submit") return undefined;
  // While one writes a letter, it may offer templates or names. A line that does so is for a search or a choice.
  if (control.matches("textarea, [contenteditable]")) return undefined;
  const turnsPage = control.matches(PAGES) && /^\d+$/.test(control.textContent.trim());
  // A component's button may say so outside. In the popover itself it only closes that, after what else it does.
  const opensPopover =
    holdersOf(control).some((it) => it.matches("[popovertarget]")) && !closestShown(control, "[popover]");
  if (control.matches(OPENS_PART) || opensPopover || role === "tab" || turnsPage) return "part";
  return control.matches(LEADS_ON) || role === "link" ? "page" : undefined;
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
