import { join } from "node:path";
import { findChromium } from "@korvane/shell/testing";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { TrayHoverUpdate } from "#shared/trayHover.ts";
import { trayHoverSize } from "../src/main/app/notifications/tray-hover/placeTrayHoverWindow.ts";

const PAGES = join(import.meta.dirname, "../dist/renderer");
const WORK_AREA = { x: 0, y: 0, width: 1920, height: 1040 };

/** Only Windows opens this page, so here the test plays the main process. */
async function openHoverPage() {
  // Hidden scrollbars take up no room, so a vertical bar that narrows the text could not show up
  // as sideways overflow.
  const browser = await chromium.launch({
    executablePath: findChromium(process.env),
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const told: unknown[][] = [];
  await page.exposeFunction("tell", (...message: unknown[]) => told.push(message));
  // An init script runs before the page's own scripts, so the bridge is there when they look for
  // it.
  await page.addInitScript(`window.trayHover = {
    onUpdate(listener) { window.update = listener; return () => {}; },
    ready: () => tell("ready"), open: (...given) => tell("open", ...given), close: () => tell("close"),
  }`);
  // Every request is answered from the build folder, so the host name never has to resolve.
  await page.route("**", (route) => route.fulfill({ path: join(PAGES, new URL(route.request().url()).pathname) }));
  await page.goto("https://app.invalid/trayHover.html");
  await expect.poll(() => told).toEqual([["ready"]]);

  async function show(update: TrayHoverUpdate) {
    await page.setViewportSize(trayHoverSize(update.messages.length, WORK_AREA));
    await page.evaluate(`update(${JSON.stringify(update)})`);
    await page.getByText(update.messages.at(-1) ?? update.emptyLabel).waitFor();
  }
  return { page, told, show };
}

test("the hover page fills the window made for it exactly, scrolls beyond that, and tells clicks and Escape", async () => {
  const { page, told, show } = await openHoverPage();
  const emptyLabel = "No unread Inbox messages";
  const overflow = () =>
    page.locator("main").evaluate((panel) => ({
      down: panel.scrollHeight > panel.clientHeight,
      sideways: panel.scrollWidth > panel.clientWidth,
    }));

  for (const count of [0, 1, 16, 17]) {
    // The number tells the messages apart, and the tags must appear as plain text.
    const messages = Array.from({ length: count }, (_, index) => `【${index}】${"<b>long</b> ".repeat(30)}`);
    await show({ messages, emptyLabel, revision: count });
    expect([await page.getByRole("button").count(), await overflow()]).toEqual([
      count,
      { down: count > 16, sideways: false },
    ]);
  }
  // Counted from zero, this is the third message; the 17 told with it is the revision of the last
  // update.
  await page.getByRole("button").nth(2).click();
  await page.keyboard.press("Escape");
  await expect.poll(() => told).toEqual([["ready"], ["open", 2, 17], ["close"]]);
});
