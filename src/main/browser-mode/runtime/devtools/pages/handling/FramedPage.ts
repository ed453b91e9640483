import { type DoneInPage, PageSnapshot, type SeenThing } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { fieldsOf, readRecord } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import { enterFrame, type PagePart } from "../../targets/enterFrame.ts";
import { HereAnswer, type Point, PointAnswer, SeenThingAnswer } from "../reading/pageAnswers.ts";
import {
  ELEMENT_INDEX_ATTRIBUTE,
  NUMBERS_OF_PAGE,
  type PageActions,
  type Screen,
  UNREAD,
} from "../reading/pageScriptTerms.ts";
import { type Press, sendClicksAtAim, typeInto } from "./inputEvents.ts";
import { lookScript, onceThereIsContent, pageActionScript } from "./pageScripts.ts";

type Target = Parameters<PageActions["describeTarget"]>[0];

const MOST_FRAMES = 20;
const MIDDLE = pageActionScript("middleOfWindow");
/** Where a frame stands in a text. */
const MARK = /@\[(\d+)\]/g;

/**
 * A page with what stands in its frames, which is a part of it to whoever reads and works it. The same scripts run in each of
 * them, and the number of a control begins with that of its frame.
 */
export class FramedPage {
  constructor(
    private readonly connection: CdpConnection,
    private readonly sessionId: string,
  ) {}

  /** Gives the visible controls fresh numbers. */
  async look(page: PagePart = this.connection, first = 0): Promise<PageSnapshot> {
    const seen = PageSnapshot.parse(fieldsOf(await this.evaluate(page, lookScript(first, await this.screenIn(page)))));
    const frames = seen.elements.flatMap(({ role, index }) => (role === "iframe" ? index : []));
    const find = (frame: number) => pageActionScript("seenElement", frame);
    const looks = await this.readFrames(page, frames, find, (frame, index) =>
      this.look(frame, (index + 1) * NUMBERS_OF_PAGE),
    );
    // What shows only pictures can still be pressed as a whole.
    for (const [frame, { text }] of looks) if (!text) looks.delete(frame);
    if (frames.length === 0) return seen;
    const middle = await this.evaluate(page, `${MIDDLE}?.getAttribute("${ELEMENT_INDEX_ATTRIBUTE}")`);
    const messages = [seen, ...looks.values()].flatMap(({ shownMeanwhile = [] }) => shownMeanwhile);
    return {
      ...seen,
      text: withFrames(seen.text, (frame) => {
        if (frames.includes(frame)) return looks.get(frame)?.text ?? `@[${frame} ${UNREAD}]`;
      }),
      elements: seen.elements.flatMap((it) => looks.get(it.index)?.elements ?? it),
      screensBelow: seen.screensBelow ?? looks.get(Number(middle))?.screensBelow,
      shownMeanwhile: messages.join(" ") || undefined,
    };
  }

  /** Of a frame the part that lies in the page's window. */
  private async screenIn({ toPage }: PagePart): Promise<Screen | undefined> {
    if (!toPage) return undefined;
    const [start, next] = [await toPage({ x: 0, y: 0 }), await toPage({ x: 0, y: 1 })];
    const height = Number(await this.evaluate(this.connection, "innerHeight"));
    const scale = next.y - start.y;
    return { top: -start.y / scale, bottom: (height - start.y) / scale };
  }

  async text(maxLength?: number, page: PagePart = this.connection): Promise<string> {
    const text = await this.evaluate(page, onceThereIsContent(pageActionScript("visibleText", maxLength)));
    if (typeof text !== "string") return "";
    const places = Array.from(text.matchAll(MARK), ([, place]) => Number(place));
    const texts = await this.readFrames(page, places, shownFrame, (frame) => this.text(maxLength, frame));
    return withFrames(text, (place) => texts.get(place) || `[a frame: ${UNREAD}]`).slice(0, maxLength);
  }

  /** For the points of a picture that lie in frames, of which the page shows so many. */
  async notePicture(frames: number, isWholePage: boolean, page: PagePart = this.connection): Promise<void> {
    await this.readFrames(page, [...Array(frames).keys()], shownFrame, async (frame) => {
      const inner = await this.evaluate(frame, pageActionScript("notePicture", isWholePage));
      return this.notePicture(Number(inner), isWholePage, frame);
    });
  }

  /** Of what a press or a text would reach. */
  async describe(target: Target): Promise<SeenThing> {
    if ("x" in target) return this.describeIn(this.connection, target);
    const { elementIndex } = target;
    const seen = await this.at(elementIndex, (page) => this.describeIn(page, target));
    if (elementIndex < NUMBERS_OF_PAGE) return seen;
    return inside(await this.describe({ elementIndex: frameOf(elementIndex), isPress: true }), seen);
  }

  private async describeIn(page: PagePart, target: Target): Promise<SeenThing> {
    const { sessionId } = this;
    const expression = pageActionScript("describeTarget", target);
    const seen = SeenThingAnswer.parse(await evaluateInSession(page, sessionId, { expression }));
    if ("takesFile" in seen) throw new CdpError("FILE_NEEDED", "this takes a file, which only the user can choose");
    const { inFrame, ...told } = seen;
    if (inFrame && "x" in target) {
      const inner = { ...target, ...inFrame };
      const find = pageActionScript("frameAt", target);
      return inside(told, await this.enter(page, find, (frame) => this.describeIn(frame, inner)));
    }
    if (!page.toPage) return told;
    return { ...told, frameUrl: String(await evaluateInSession(page, sessionId, { expression: "location.href" })) };
  }

  /** A point of the page at which a press reaches the control. */
  aim(index: number): Promise<Point> {
    return this.at(index, async (page) => {
      for (const isScrolled of [false, true]) {
        if (isScrolled) await this.evaluate(page, pageActionScript("scrollToElement", index));
        const aim = readRecord(PointAnswer, await this.evaluate(page, pageActionScript("aimAtElement", index)));
        if (!aim) throw new CdpError("TOOL_PARAM_INVALID", `elementIndex ${index} not found`);
        if (!page.toPage) return aim;
        const point = await page.toPage(aim);
        // The frame may go on below the window, or lie under a bar of the page.
        const isOnShow = this.evaluate(this.connection, `Boolean(${pageActionScript("frameAt", point)})`);
        if (await isOnShow.catch(() => false)) return point;
      }
      throw new CdpError("EVALUATE_FAILED", `elementIndex ${index} is covered by something else`);
    });
  }

  /** In the frame that lies there, if one does. A point of a picture is still to be compared with that. */
  async press(
    press: Press,
    picture?: { seenUrl?: string },
    page: PagePart = this.connection,
  ): Promise<DoneInPage | undefined> {
    const { x, y, act } = press;
    if (picture) await this.evaluate(page, pageActionScript("aimAtPoint", { x, y, ...picture }));
    const expression = pageActionScript("openHere", press, act.isBesideWork === true);
    const answer = await evaluateInSession(page, this.sessionId, { expression }).catch(() => {});
    const { url, inFrame, hasKeyboard } = readRecord(HereAnswer, answer) ?? {};
    if (inFrame) {
      const inner = { hasKeyboard, ...press, ...inFrame };
      return this.enter(page, pageActionScript("frameAt", press), (frame) => this.press(inner, picture, frame));
    }
    await sendClicksAtAim(page, this.sessionId, press);
    return url === undefined ? undefined : { url };
  }

  type(index: number, order: Parameters<typeof typeInto>[3]): Promise<DoneInPage> {
    return this.at(index, async (page) => {
      if (!page.toPage) return typeInto(page, this.sessionId, index, order);
      // Whatever leads the page elsewhere takes its frames along.
      await this.evaluate(this.connection, order.ruled(""));
      return typeInto(page, this.sessionId, index, { ...order, ruled: (script) => script });
    });
  }

  async scrollTo(index: number): Promise<void> {
    await this.at(index, (page) => this.evaluate(page, pageActionScript("scrollToElement", index)));
  }

  /** Gives whether anything has moved. */
  async scrollByScreen(direction: 1 | -1, page: PagePart = this.connection): Promise<boolean> {
    const hasMoved = await this.evaluate(page, pageActionScript("scrollByScreen", direction));
    if (hasMoved !== undefined) return hasMoved === true;
    return this.enter(page, MIDDLE, (frame) => this.scrollByScreen(direction, frame));
  }

  /** In the page itself, or in the frame in which the control stands. */
  at<Result>(index: number, work: (page: PagePart) => Promise<Result>): Promise<Result> {
    if (index < NUMBERS_OF_PAGE) return work(this.connection);
    const frame = frameOf(index);
    return this.at(frame, (around) => this.enter(around, pageActionScript("findFrame", frame), work));
  }

  /** By their numbers. One that can't tell now, such as one that is just loading, is left out. */
  private async readFrames<Told>(
    page: PagePart,
    numbers: number[],
    find: (number: number) => string,
    read: (frame: PagePart, number: number) => Promise<Told>,
  ): Promise<Map<number, Told>> {
    const told = numbers
      .slice(0, MOST_FRAMES)
      .map(async (number) => [number, await this.enter(page, find(number), (frame) => read(frame, number))] as const);
    return new Map((await Promise.allSettled(told)).flatMap((it) => (it.status === "fulfilled" ? [it.value] : [])));
  }

  private async enter<Result>(page: PagePart, find: string, work: (frame: PagePart) => Promise<Result>) {
    const { result } = await page.send("Runtime.evaluate", { expression: find }, this.sessionId);
    const { objectId, subtype, description } = fieldsOf(result);
    // What a script fails with, too, is an object.
    if (subtype !== "node") throw new CdpError("EVALUATE_FAILED", String(description));
    return enterFrame(this.connection, { around: page, sessionId: this.sessionId, element: String(objectId) }, work);
  }

  private evaluate(page: PagePart, expression: string): Promise<unknown> {
    return evaluateInSession(page, this.sessionId, { expression, userGesture: true });
  }
}

const frameOf = (index: number) => Math.floor(index / NUMBERS_OF_PAGE) - 1;
const shownFrame = (place: number) => pageActionScript("shownFrame", place);
const withFrames = (text: string, textOf: (frame: number) => string | undefined) =>
  text.replace(MARK, (mark, frame) => textOf(Number(frame)) ?? mark);

/** What stands around a frame tells what it is for, as that of an editor. */
const inside = (frame: SeenThing, seen: SeenThing): SeenThing => ({
  ...seen,
  name: seen.name || frame.name,
  beside: `${seen.beside} ${frame.beside}`.trim(),
  // One without an address of its own belongs to the site around it.
  frameUrl: (!seen.frameUrl?.startsWith("http") && frame.frameUrl) || seen.frameUrl,
});
