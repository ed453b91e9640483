import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Point, PointerButton, TestPage } from "../../api/control.ts";
import type { ResultOf } from "../../chromium/devtools/protocol.ts";
import { isSettled, type PageStatus } from "../../control/controlLine.ts";
import { decode, encode } from "../../messaging/codec.ts";
import { ShellUnavailableError } from "../../ShellUnavailableError.ts";
import { allowEnding, type ControlServer } from "./ControlServer.ts";
import type { HeardPayloads } from "./HeardPayloads.ts";
import { keyEvents } from "./keyEvents.ts";
import pageAgent from "./pageAgent.page.ts?script";
import { waitUntil } from "./waitUntil.ts";

const AGENT = 'window[Symbol.for("test agent")]';
const DRAG_STEPS = 8;
/** Longer than any page that still lives hangs in a test. */
const INPUT_PATIENCE_MS = 15_000;

/** Plays the user of a real window. Each step first waits until the window exists and its page has loaded. */
export class RealPage implements TestPage {
  #pointer: Point = { x: 0, y: 0 };
  #heldButton: PointerButton | undefined;
  readonly #heard = new Map<string, Promise<HeardPayloads | undefined>>();

  constructor(
    private readonly control: ControlServer,
    private readonly index: number,
  ) {}

  call(member: string, ...args: unknown[]): Promise<never> {
    return this.#run(`${AGENT}.invoke`, [member, args]);
  }

  /** One look after the other, so that none brings what another has brought already. */
  async heard(member: string): Promise<never[]> {
    const before = this.#heard.get(member);
    const look = this.#hearMore(member, before);
    this.#heard.set(
      member,
      look.catch(() => before),
    );
    return [...(await look).payloads] as never[];
  }

  evaluate<T>(step: (...args: never[]) => T, ...args: unknown[]): Promise<T> {
    return this.#run(String(step), args);
  }

  async raw(): Promise<never> {
    throw new ShellUnavailableError("raw", "A real page reaches the main process only through its bridge.");
  }

  async close(): Promise<void> {
    await this.control.call("closeAsUser", (await this.#settled()).windowId).catch(allowEnding);
  }

  async crash(): Promise<void> {
    const before = await this.#settled();
    // The page never answers this.
    await this.#command("Page.crash").catch(() => {});
    await this.#changeFrom(before, "the page to crash", ({ state }) => state === "crashed");
  }

  /** Settles when the hang has begun. It is noticed after 5 to 10 seconds. */
  async hang(ms: number): Promise<void> {
    await this.evaluate((length: number) => {
      setTimeout(() => {
        for (const end = Date.now() + length; Date.now() < end; );
      });
    }, ms);
  }

  async reload(): Promise<void> {
    const before = await this.#settled();
    // The browser drops a reload if an embedded page arrives just as it asks whether the page may be left.
    for (let now = before; now.windowId === before.windowId && now.documents === before.documents; ) {
      await this.control.call("reload", before.windowId);
      now = await this.#settled();
    }
  }

  async waitFor(selector: string): Promise<void> {
    await waitUntil(selector, () => this.#run<boolean>(`${AGENT}.appears`, [selector]).catch(allowLeaving));
  }

  async click(selector: string, button?: PointerButton): Promise<void> {
    await this.movePointer(selector);
    await this.pressPointer(button);
    await this.releasePointer();
  }

  async pointOf(selector: string): Promise<Point> {
    let last: Point | string | undefined;
    return waitUntil(
      () => `${selector}: ${last ?? "its page went away"}`,
      async () => {
        last = await this.#run<typeof last>(`${AGENT}.aim`, [selector]).catch(allowLeaving);
        return typeof last === "object" && last;
      },
    );
  }

  async movePointer(to: string | Point): Promise<void> {
    const from = this.#pointer;
    const { x, y } = await this.#locate(to);
    const steps = this.#heldButton ? DRAG_STEPS : 1;
    for (let left = steps - 1; left >= 0; left--) {
      this.#pointer = { x: x + ((from.x - x) * left) / steps, y: y + ((from.y - y) * left) / steps };
      await this.#mouse("mouseMoved");
    }
  }

  async pressPointer(button: PointerButton = "left"): Promise<void> {
    this.#heldButton = button;
    await this.#mouse("mousePressed", { clickCount: 1 });
  }

  async releasePointer(): Promise<void> {
    await this.#mouse("mouseReleased", { clickCount: 1 });
    this.#heldButton = undefined;
  }

  async drag(from: string | Point, to: string | Point): Promise<void> {
    // Found first: what is dragged may cover it, or push it aside.
    const end = await this.#locate(to);
    await this.movePointer(from);
    await this.pressPointer();
    await this.movePointer(end);
    await this.releasePointer();
  }

  async resize(width: number, height: number): Promise<void> {
    const pageSize = () => this.#run<[number, number]>("() => [innerWidth, innerHeight]", []);
    const { windowId } = await this.#command("Browser.getWindowForTarget");
    // A maximized window takes no size.
    await this.#command("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    await this.#command("Browser.setContentsSize", { windowId, width, height });
    await waitUntil(`a page of ${width} x ${height}`, async () => String(await pageSize()) === String([width, height]));
  }

  /** Into the focused element, in one go as an input method does; `press` is for single keys. */
  async type(text: string): Promise<void> {
    await this.#command("Input.insertText", { text });
  }

  async press(key: string): Promise<void> {
    for (const event of keyEvents(key)) await this.#input("Input.dispatchKeyEvent", event);
  }

  async drop(selector: string, paths: string[]): Promise<void> {
    const point = await this.pointOf(selector);
    const data = { items: [], files: paths, dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"]) {
      await this.#command("Input.dispatchDragEvent", { ...point, type, data });
    }
  }

  async screenshot(file: string): Promise<void> {
    const { data } = await this.#command("Page.captureScreenshot");
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, data, "base64");
  }

  async #hearMore(member: string, before?: Promise<HeardPayloads | undefined>): Promise<HeardPayloads> {
    const known = await before;
    const place = known && { document: known.document, from: known.payloads.length };
    const { document, from, payloads } = await this.#run<HeardPayloads>(`${AGENT}.heard`, [member, place]);
    return { document, from: 0, payloads: [...(known?.payloads.slice(0, from) ?? []), ...payloads] };
  }

  async #locate(place: string | Point): Promise<Point> {
    return typeof place === "string" ? this.pointOf(place) : place;
  }

  #mouse(type: string, details: object = {}): Promise<void> {
    return this.#input("Input.dispatchMouseEvent", { type, ...this.#pointer, button: this.#heldButton, ...details });
  }

  async #run<T>(step: string, args: unknown[]): Promise<T> {
    const call = `.run(${step}, ${JSON.stringify(encode(args))})`;
    // Only a document's first step brings the agent along: its source costs more than most steps.
    const answer =
      (await this.#valueOf(`${AGENT}?${call}`)) ?? (await this.#valueOf(`(${AGENT} ??= ${pageAgent})${call}`));
    const outcome = decode(String(answer)) as { result: T; error?: Error };
    if (outcome.error) throw outcome.error;
    return outcome.result;
  }

  async #valueOf(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#command("Runtime.evaluate", { expression, awaitPromise: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /**
   * A click or a key may be what closes the window or ends the application. When it closes the embedded page that it
   * went to, the browser never answers the release of the button or key.
   */
  async #input(method: string, params: object): Promise<void> {
    const answer = this.#command(method, params).catch(allowLeaving);
    await Promise.race([answer, sleep(INPUT_PATIENCE_MS, undefined, { ref: false })]);
  }

  async #command<Method extends string>(method: Method, params: object = {}): Promise<ResultOf<Method>> {
    for (;;) {
      const answer = await this.control.call("command", this.index, method, params);
      if (answer) return answer.result as ResultOf<Method>;
      await this.#settled();
    }
  }

  #settled(): Promise<PageStatus & { windowId: number }> {
    return waitUntil(`window ${this.index} to open and load`, async () => {
      const status = await this.control.call("pageOnceSettled", this.index).catch(allowEnding);
      return status && isSettled(status) && status;
    });
  }

  /** Waits for another document or window, or for what `isDone` accepts. */
  async #changeFrom(before: PageStatus, what: string, isDone: (status: PageStatus) => boolean): Promise<void> {
    await waitUntil(what, async () => {
      const now = await this.control.call("pageStatus", this.index).catch(allowEnding);
      return !now || now.windowId !== before.windowId || now.documents !== before.documents || isDone(now);
    });
  }
}

/** For `catch`: the document, the window or the application went away in the middle of a step. */
function allowLeaving(error: unknown): undefined {
  if (Object(error).code !== "DEVTOOLS_DETACHED" && !/context|navigated|collected/i.test(String(error)))
    allowEnding(error);
}
