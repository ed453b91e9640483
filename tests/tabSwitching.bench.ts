/*
 * Times how long a click on a tab takes to show its page, first with two pages open and then with
 * 64, to see whether mounted pages in the background slow a switch down. Both figures come from
 * the same window, and the small case runs first because nothing closes the pages in between. The
 * page itself does the timing, so messages between the test and the window don't count.
 */
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { median } from "es-toolkit";
import { buildWithStandIns } from "./stand-ins/buildWithStandIns.ts";

const SWITCHES = 200;

/** A switch lasts from the click until the other page is laid out. Painting costs the same both times. */
export default async function measure() {
  const { mainScript, remove } = await buildWithStandIns("samplePages.fixture.tsx");
  const services = await startLocalServices();
  const app = await launchApp(mainScript, { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf('[aria-label="Workspace"]');
    await page.resize(1440, 900);
    const two = await switchAmong(page, 2);
    const many = await switchAmong(page, 64);
    return [
      {
        what: "tabs: switching between two tables of 50 rows, with 64 pages mounted",
        value: many.ms,
        unit: "ms",
        yardstick: { what: "with two", value: two.ms },
        goal: 1.5,
      },
      { what: "tabs: pages drawn again for each of those switches", value: many.drawn, unit: "pages", goal: 2 },
    ];
  } finally {
    // The application stops before the services it talks to and the build it runs from are taken
    // away.
    await app.stop();
    await services.close();
    remove();
  }
}

async function switchAmong(page: TestPage, pageCount: number) {
  await page.evaluate((count: number) => {
    for (let index = 0; index < count; index++) window.samplePages.open(`Page ${index}`);
  }, pageCount);
  // Waits for the last page to be mounted: with 64 pages that is "Page 63".
  await page.waitFor(`input[aria-label="Page ${pageCount - 1}"]`);
  // The first round warms up.
  await page.evaluate(timeSwitches, SWITCHES);
  const { times, drawn } = await page.evaluate(timeSwitches, SWITCHES);
  // The count covers the whole round: 400 drawings in 200 switches give 2, the goal.
  return { ms: median(times), drawn: drawn / SWITCHES };
}

/** Runs in the page. */
async function timeSwitches(count: number) {
  const tabs = document.querySelectorAll<HTMLElement>("[data-slot=tab-bar] [role=tab]");
  const times: number[] = [];
  window.samplePages.drawn.length = 0;
  for (let index = 0; index < count; index++) {
    // Lets the frame of the switch before pass first, so that its painting isn't counted in this
    // one.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    // Alternates between the first two tabs. A round of 200 ends on the second, so the next
    // round's first click is a real switch too.
    const tab = tabs[index % 2];
    const began = performance.now();
    tab?.click();
    // React draws in a microtask.
    await Promise.resolve();
    const panel = document.getElementById(tab?.getAttribute("aria-controls") ?? "");
    // Reading the height forces the layout, which puts it inside the measured time. A height of
    // zero means that the page is still hidden.
    if (!panel?.offsetHeight) throw new Error(`Switch ${index} has shown no page`);
    times.push(performance.now() - began);
  }
  return { times, drawn: window.samplePages.drawn.length };
}
