import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { onTestFinished, vi } from "vitest";
import { NativeCdpBrowser } from "../src/main/browser-mode/runtime/devtools/NativeCdpBrowser.ts";
import { withPageSession } from "../src/main/browser-mode/runtime/devtools/targets/sessions.ts";
import { CdpTargetInfo, listTargets } from "../src/main/browser-mode/runtime/devtools/targets/targetInfo.ts";
import { openDevToolsPort } from "../src/main/browser-mode/runtime/devtools/testing/devToolsPort.fixture.ts";

const PATIENCE = { timeout: 30_000, interval: 100 };

export type BrowserPage = ReturnType<typeof pageOf>;

/** For an application whose browsers the test wants to steer, too. */
export const STEERABLE_BROWSERS = { KORVANE_TEST_CHROMIUM: join(import.meta.dirname, "chromiumWithPort.sh") };

/** A DevTools connection of the test's own to the browser that runs on this profile. It must be a steerable one. */
export async function connectToProfile(profileDir: string): Promise<NativeCdpBrowser> {
  const socket = await openDevToolsPort(profileDir);
  const browser = NativeCdpBrowser.over(socket, { shellWebOrigin: "", logBrowserMode: () => {} });
  onTestFinished(() => browser.close());
  return browser;
}

/** Waits for a page whose address holds the text. */
export async function findPage(browser: NativeCdpBrowser, address: string): Promise<BrowserPage> {
  const { targetId } = await untilAnswered(async () => {
    const targets = CdpTargetInfo.array().parse(await listTargets(browser.connection));
    const pages = targets.filter(({ type }) => type === "page");
    const page = pages.find(({ url }) => url.includes(address));
    if (!page) throw new Error(`No page is at "${address}", only at ${pages.map(({ url }) => url).join(", ")}`);
    return page;
  });
  return pageOf(browser, targetId);
}

/** Waits until the application has opened it. */
export function findSidePanel(browser: NativeCdpBrowser): Promise<BrowserPage> {
  return findPage(browser, `${KORVANE_BROWSER_EXTENSION_ORIGIN}/sidepanel.html`);
}

/** The side panel makes the page narrower only once it has slid open, and a click that falls into that moment misses. */
export function untilBesidePanel(page: BrowserPage) {
  // The window's frame takes a few pixels, too.
  return untilAnswered(() => page.evaluate(() => innerWidth < outerWidth - 100));
}

/** Asks until there is an answer. On a busy machine a request may run out of time, which is none yet. */
export async function untilAnswered<Answer>(ask: () => Promise<Answer>): Promise<NonNullable<Answer>> {
  return vi.waitFor(async () => {
    const answer = await ask();
    if (!answer) throw new Error(`There is no answer yet to ${ask}`);
    return answer;
  }, PATIENCE);
}

export function pageOf(browser: NativeCdpBrowser, pageId: string) {
  const evaluate = <Args extends unknown[], Result>(step: (...args: Args) => Result, ...args: Args) =>
    browser.evaluate(pageId, `(${step})(...${JSON.stringify(args)})`) as Promise<Awaited<Result>>;
  return {
    pageId,
    evaluate,
    // biome-ignore lint/performance/useDomNodeTextContent: only what can be seen counts
    text: () => evaluate(() => document.body?.innerText ?? ""),
    /** With the pointer, on the first button or link whose text holds this. */
    async press(label: string) {
      const { x, y } = await untilAnswered(() => evaluate(middleOfControl, label));
      await browser.clickByCoordinates(pageId, x, y);
    },
    /** As a PNG. */
    async screenshot(file: string) {
      const { connection } = browser;
      const capture = (sessionId: string) => connection.send("Page.captureScreenshot", {}, sessionId);
      writeFileSync(file, String((await withPageSession(connection, pageId, capture)).data), "base64");
    },
  };
}

async function middleOfControl(label: string) {
  const middle = () => {
    const controls = [...document.querySelectorAll<HTMLElement>("button, a")];
    const control = controls.find((each) => each.checkVisibility() && each.textContent.includes(label));
    control?.scrollIntoView({ block: "nearest" });
    const box = control?.getBoundingClientRect();
    // A button may be drawn before the script that makes it work has run.
    return document.readyState === "complete" && box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  };
  // The side panel slides open, and its lists fill.
  const before = middle();
  await new Promise((resolve) => setTimeout(resolve, 200));
  return (JSON.stringify(middle()) === JSON.stringify(before) && before) || undefined;
}
