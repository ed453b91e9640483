import { mean } from "es-toolkit";
import type { Page } from "playwright-core";
import { serveGallery } from "./serveGallery.fixture.ts";

const PRESSES = 120;

export default async function measure() {
  const gallery = await serveGallery();
  try {
    const page = await gallery.newPage();
    await page.goto(gallery.url);
    // What the page's spinners cost would count too.
    await page.addStyleTag({ content: "section:not([aria-label=Select]) { display: none }" });
    // Once to warm up.
    await timeArrowKey(page, 20);
    const value = await timeArrowKey(page, 1000);
    return [{ what: "an arrow key in a multi-select of 1,000 options", value, unit: "ms", goal: 8 }];
  } finally {
    await gallery.close();
  }
}

/** What the page's thread works for one real key: script, style, layout and paint, without the wait for a frame. */
async function timeArrowKey(page: Page, optionCount: number): Promise<number> {
  await page.locator(`[data-sample="multi-select of ${optionCount}"] [role=combobox]`).press("Enter");
  await page.locator("[role=listbox]:focus").waitFor();
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
  async function workedMs(): Promise<number> {
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
    const { metrics } = await devTools.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  }

  const times: number[] = [];
  let before = await workedMs();
  for (let press = 0; press < PRESSES; press++) {
    // To the end and back, so that the long list keeps meeting new rows.
    await page.keyboard.press(Math.floor(press / optionCount) % 2 === 0 ? "ArrowDown" : "ArrowUp");
    const after = await workedMs();
    times.push(after - before);
    before = after;
  }
  await page.locator("[role=option][data-highlighted]").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("listbox").waitFor({ state: "detached" });
  return mean(times);
}
