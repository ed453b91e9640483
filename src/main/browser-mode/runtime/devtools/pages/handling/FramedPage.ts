import { type DoneInPage, NUMBERS_OF_PAGE, type PageSnapshot, type SeenThing } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { fieldsOf, readRecord } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import { enterFrame, type PagePart } from "../../targets/enterFrame.ts";
import {
  type FrameAnswer,
  HereAnswer,
  LookAnswer,
  type Point,
  PointAnswer,
  type Screen,
  SeenThingAnswer,
  TextAnswer,
} from "../reading/pageAnswers.ts";
import { FRAMES, type PageActions, UNREAD } from "../reading/pageScriptTerms.ts";
import { OUTSIDE, type Press, sendClicksAtAim, typeInto } from "./inputEvents.ts";
import { lookScript, onceThereIsContent, pageActionScript } from "./pageScripts.ts";

type Target = Parameters<PageActions["describeTarget"]>[0];

const MOST_FRAMES = 20;
/** For a frame to be read. An advertisement's scripts may keep it busy for longer. */
const READING = { timeoutMs: 1000 };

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
  async look(page: PagePart = this.connection, first = 0, screen?: Screen): Promise<PageSnapshot> {
    const { frames, ...seen } = LookAnswer.parse(await this.read(page, lookScript(first, screen)));
    if (frames.length === 0) return seen;
    const looks = await this.readFrames(page, frames, (frame, { index, screen }) =>
      this.look(frame, (index + 1) * NUMBERS_OF_PAGE, screen),
    );
    const middle = frames.find(({ isInMiddle }) => isInMiddle);
    const messages = [...looks.values()].map(({ url, shownMeanwhile = "" }) => wordOf(url, shownMeanwhile, seen));
    return {
      ...seen,
      text: withFrames({ ...seen, frames }, looks, (index) => `@[${index} ${UNREAD}]`),
      // What shows only pictures can still be pressed as a whole.
      elements: seen.elements.flatMap((it) => looks.get(it.index)?.elements ?? it),
      screensBelow: seen.screensBelow ?? (middle && looks.get(middle.index)?.screensBelow),
      shownMeanwhile: [seen.shownMeanwhile, ...messages].filter(Boolean).join("\n") || undefined,
    };
  }

  async text(maxLength?: number): Promise<string> {
    return (await this.words(this.connection, maxLength)).text.slice(0, maxLength);
  }

  private async words(page: PagePart, maxLength?: number): Promise<TextAnswer> {
    const seen = TextAnswer.parse(await this.read(page, pageActionScript("visibleText", maxLength)));
    const texts = await this.readFrames(page, seen.frames, (frame) => this.words(frame, maxLength));
    return { ...seen, text: withFrames(seen, texts, () => `[a frame: ${UNREAD}]`) };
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
      // The last picture is known only to the page itself.
      const inner = { ...target, ...inFrame, seenUrl: undefined };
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
        const find = () => this.evaluate(page, pageActionScript("aimAtElement", index));
        const aim = readRecord(PointAnswer, await find().catch(() => this.leavePoint().then(find)));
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

  /** The tooltip of what was pressed last, such as one of Bootstrap's, may lie over the button beside it until the pointer goes. */
  private leavePoint(): Promise<unknown> {
    return this.movePointer(OUTSIDE);
  }

  private movePointer(point: Point): Promise<unknown> {
    return this.connection.send("Input.dispatchMouseEvent", { type: "mouseMoved", ...point }, this.sessionId);
  }

  /** In the frame that lies there, if one does. A point of a picture is still to be compared with that, but in no frame. */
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
      return this.enter(page, pageActionScript("frameAt", press), (frame) => this.press(inner, picture && {}, frame));
    }
    await sendClicksAtAim(page, this.sessionId, press);
    return url === undefined ? undefined : { url };
  }

  type(index: number, order: Parameters<typeof typeInto>[3]): Promise<DoneInPage> {
    return this.at(index, async (page) => {
      if (!page.toPage) return typeInto(page, this.sessionId, index, order);
      // Whatever leads the page elsewhere takes its frames along.
      await this.evaluate(this.connection, order.ruled(pageActionScript("lendFocus")));
      try {
        return await typeInto(page, this.sessionId, index, { ...order, ruled: (script) => script });
      } finally {
        await this.evaluate(this.connection, pageActionScript("returnFocus")).catch(() => {});
      }
    });
  }

  /** Visible or not. */
  async has(index: number): Promise<boolean> {
    const isThere = `${pageActionScript("seenElement", index)}?.isConnected`;
    return (await this.at(index, (page) => this.evaluate(page, isThere))) === true;
  }

  /** With the pointer: many a row shows only then what can be done with it. */
  async scrollTo(index: number): Promise<void> {
    await this.at(index, async (page) => {
      const aim = readRecord(PointAnswer, await this.evaluate(page, pageActionScript("scrollToElement", index)));
      const point = aim && (page.toPage ? await page.toPage(aim) : aim);
      if (point) await this.movePointer(point);
    });
  }

  /** Gives whether anything has moved. */
  async scrollByScreen(direction: 1 | -1, page: PagePart = this.connection): Promise<boolean> {
    const hasMoved = await this.evaluate(page, pageActionScript("scrollByScreen", direction));
    if (hasMoved !== undefined) return hasMoved === true;
    return this.enter(page, pageActionScript("middleOfWindow"), (frame) => this.scrollByScreen(direction, frame));
  }

  /** In the page itself, or in the frame in which the control stands. */
  private at<Result>(index: number, work: (page: PagePart) => Promise<Result>): Promise<Result> {
    if (index < NUMBERS_OF_PAGE) return work(this.connection);
    const frame = frameOf(index);
    return this.at(frame, (around) => this.enter(around, pageActionScript("findFrame", frame), work));
  }

  /** By their numbers. What has no text is left out, as a frame that can't tell now, or is just loading. */
  private async readFrames<Told extends { text: string }>(
    page: PagePart,
    frames: FrameAnswer[],
    read: (frame: PagePart, answer: FrameAnswer) => Promise<Told>,
  ): Promise<Map<number, Told>> {
    const told = frames.slice(0, MOST_FRAMES).map(async (frame, place): Promise<[number, Told][]> => {
      const find = `document[Symbol.for("${FRAMES}")][${place}]`;
      const answer = await this.enter(page, find, (inner) => read(inner, frame)).catch(() => undefined);
      return answer?.text ? [[frame.index, answer]] : [];
    });
    return new Map((await Promise.all(told)).flat());
  }

  /** Only the page itself is waited for. A gesture would let an advertisement open tabs. */
  private read(page: PagePart, script: string): Promise<unknown> {
    if (page.toPage) return evaluateInSession(page, this.sessionId, { expression: script }, READING);
    return this.evaluate(page, onceThereIsContent(script));
  }

  private async enter<Result>(page: PagePart, find: string, work: (frame: PagePart) => Promise<Result>) {
    const { result } = await page.send("Runtime.evaluate", { expression: find }, this.sessionId);
    const { objectId, subtype, description } = fieldsOf(result);
    // What a script fails with, too, is an object.
    if (subtype !== "node") throw new CdpError("EVALUATE_FAILED", String(description));
    const frame = { around: page, sessionId: this.sessionId, element: String(objectId) };
    return enterFrame(this.connection, frame, work).finally(() => {
      // A session that goes on would keep what the page has removed.
      page.send("Runtime.releaseObject", { objectId }, this.sessionId).catch(() => {});
    });
  }

  private evaluate(page: PagePart, expression: string): Promise<unknown> {
    return evaluateInSession(page, this.sessionId, { expression, userGesture: true });
  }
}

const frameOf = (index: number) => Math.floor(index / NUMBERS_OF_PAGE) - 1;

/** Another website's isn't the page's own. */
function wordOf(frameUrl: string, text: string, page: { url: string }): string {
  const host = URL.parse(frameUrl)?.host;
  if (!text || !host || host === URL.parse(page.url)?.host) return text;
  return `[a frame of ${host}]\n${text.replace(/^/gm, "> ")}`;
}

/** With what they say in their places. */
function withFrames(
  page: TextAnswer,
  told: Map<number, { url: string; text: string }>,
  unread: (index: number) => string,
): string {
  const isFrame = (index: number) => page.frames.some((frame) => frame.index === index);
  return page.text.replace(/@\[(\d+)\]/g, (mark, digits) => {
    const inner = told.get(Number(digits));
    if (inner) return wordOf(inner.url, inner.text, page);
    return isFrame(Number(digits)) ? unread(Number(digits)) : mark;
  });
}

/** What stands around a frame tells what it is for, as that of an editor. */
const inside = (frame: SeenThing, seen: SeenThing): SeenThing => ({
  ...seen,
  name: seen.name || frame.name,
  beside: `${seen.beside} ${frame.beside}`.trim(),
  // One without an address of its own belongs to the site around it.
  frameUrl: (!seen.frameUrl?.startsWith("http") && frame.frameUrl) || seen.frameUrl,
});
