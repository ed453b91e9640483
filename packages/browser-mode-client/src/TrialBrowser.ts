import { readFile, rm } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import {
  type AskBrowser,
  awaitedDownloads,
  type BrowserLine,
  loadedPage,
  withTimeLimit,
} from "@korvane/agent-core/browser";
import {
  BROWSER_TOOLS,
  type BrowserResult,
  ChosenTab,
  type ClickableElement,
  checked,
  type PageInfo,
  type RuntimeTarget,
  runtimeStoreKey,
} from "@korvane/protocol";

export interface Place {
  name: string;
  target: RuntimeTarget;
  /** Reached over the store's own road. */
  securePage?: string;
}

/** Long, since a browser that isn't running is launched first, and perhaps installed. */
const CALL_LIMIT_MS = 120_000;
const EFFECT_LIMIT_MS = 10_000;
const SETTLE_MS = 1_000;
const LOOK_PAUSE_MS = 50;

/** One browser with the trial shop in it. */
export class TrialBrowser {
  readonly target: RuntimeTarget;
  /** Aborts when the browser closes. */
  #life = new AbortController();
  /** The tab in which we work, as the agent does: the one in front may change at any moment. */
  #pageId: string | undefined;

  constructor(
    private readonly line: BrowserLine,
    readonly place: Place,
    private readonly shopOrigin: string,
    sessionId: string,
  ) {
    this.target = { ...place.target, sessionId };
  }

  readonly ask: AskBrowser = async (tool, params) => {
    const target = { ...this.target, pageId: this.#pageId };
    const limit = withTimeLimit(CALL_LIMIT_MS, this.#life.signal);
    const answer = await this.line.callWhenUp({ target, tool, params }, limit);
    if (tool === BROWSER_TOOLS.CLOSE_TAB) this.#pageId = undefined;
    if (tool === BROWSER_TOOLS.NEW_TAB || tool === BROWSER_TOOLS.SWITCH_TAB) {
      this.#pageId = checked(ChosenTab, answer).pageId;
    }
    return answer;
  };

  /** Times the work, and tells why it failed. It fails when the browser closes, although the next call would start it. */
  async attempt(work: () => Promise<void>): Promise<{ durationMs: number; error?: string }> {
    this.#life = new AbortController();
    const { signal } = this.#life;
    const startedAt = performance.now();
    const durationMs = () => Math.round(performance.now() - startedAt);
    try {
      await work();
      return { durationMs: durationMs() };
    } catch (failure) {
      const failed = { durationMs: durationMs(), error: failure instanceof Error ? failure.message : String(failure) };
      // A browser that has died is reported as closed a moment later, which the next work mustn't pay for.
      await eventually("It is still open", async () => signal.aborted, SETTLE_MS).catch(() => {});
      return failed;
    }
  }

  evaluate(expression: string): Promise<unknown> {
    return this.ask(BROWSER_TOOLS.EVALUATE, { expression });
  }

  /** Of one of the shop's pages. */
  address(path: string): string {
    return new URL(path, this.shopOrigin).href;
  }

  /** Opens an address, or one of the shop's pages, in the current tab, and waits until it is there. */
  async open(pathOrAddress: string): Promise<void> {
    const href = this.address(pathOrAddress);
    this.#pageId ??= (await this.tabs()).toSorted((a, b) => Number(b.active) - Number(a.active))[0]?.pageId;
    await this.ask(BROWSER_TOOLS.NAVIGATE, { url: href });
    const { url } = await loadedPage(this.ask, (english) => english, href);
    if (url !== href) throw new Error(`The tab shows ${url} instead of ${href}`);
  }

  /** Waits until an expression holds in the current page. */
  until(expression: string): Promise<void> {
    // A page on its way to the next document can't answer yet.
    const holds = () => this.evaluate(`Boolean(${expression})`).catch(() => this.#life.signal.throwIfAborted());
    return eventually(`It had no effect, for this does not hold: ${expression}`, holds);
  }

  async element(name: string): Promise<ClickableElement> {
    const seen = await this.ask(BROWSER_TOOLS.SNAPSHOT, {});
    return named("elements" in seen ? seen.elements : [], name);
  }

  tabs(): Promise<PageInfo[]> {
    return this.ask(BROWSER_TOOLS.TABS, {});
  }

  /** Does what starts a download, and gives the file's content. The file doesn't stay. */
  async download(start: () => Promise<unknown>): Promise<string> {
    const { GET_DOWNLOADS } = BROWSER_TOOLS;
    const pathsIn = ({ downloads }: BrowserResult<"browser_get_downloads">) =>
      downloads.flatMap(({ savePath }) => savePath ?? []);
    const before = await this.ask(GET_DOWNLOADS, {});
    await start();
    const limit = withTimeLimit(CALL_LIMIT_MS, this.#life.signal);
    const latest = await awaitedDownloads(before.downloads, this.ask, limit);
    const path = pathsIn(latest).find((candidate) => !pathsIn(before).includes(candidate));
    if (!path) throw new Error("No file arrived");
    const content = await readFile(path, "utf8");
    await rm(path);
    return content;
  }

  async close(): Promise<void> {
    const { signal } = this.#life;
    await this.ask(BROWSER_TOOLS.RUNTIME_CLOSE, {});
    await eventually("The browser is still open", async () => signal.aborted);
  }

  /** A browser has closed. */
  hear(target: RuntimeTarget): void {
    if (runtimeStoreKey(target) === runtimeStoreKey(this.target)) {
      this.#pageId = undefined;
      this.#life.abort(new Error("The browser closed in the middle"));
    }
  }
}

export function named(elements: ClickableElement[], name: string) {
  const element = elements.find((candidate) => candidate.name === name);
  if (!element) throw new Error(`“${name}” isn't among the page's elements`);
  return element;
}

/** Looks again and again. Fails with the reason when the test stays false. */
export async function eventually(reason: string, test: () => Promise<unknown>, limitMs = EFFECT_LIMIT_MS) {
  const deadline = performance.now() + limitMs;
  while ((await test()) !== true) {
    if (performance.now() > deadline) throw new Error(reason);
    await pause(LOOK_PAUSE_MS);
  }
}
