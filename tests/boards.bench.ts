/*
 * Times the way back from Home to a board, first with a single board open and then with ten, and
 * reports the second time beside the first. Both figures come from the same running application,
 * to which boards are added as it goes, so the lone board has to be timed before the others are
 * opened. The clock runs inside the page, which leaves the travel of the test's own calls out of
 * the result.
 */
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { median } from "es-toolkit";
import { openPage } from "./navigationInWindow.ts";

const ROUNDS = 9;
const BOARDS = 10;

/** Home takes all pages down, so every board has to be loaded anew on the way back: the one on screen first. */
export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf('[aria-label="Workspace"]');
    await openPage(page, "analysis");
    await openNewBoard(page, 1);
    // Can't be moved below the loop, as the boards opened there stay open.
    const alone = await timeWaysBack(page);
    for (let number = 2; number <= BOARDS; number++) await openNewBoard(page, number);
    const among = await timeWaysBack(page);
    return [
      {
        what: "boards: back from Home to the one on screen, with ten open",
        value: among,
        unit: "ms",
        yardstick: { what: "with it alone", value: alone },
        goal: 1.5,
      },
    ];
  } finally {
    // The application goes first, so that it doesn't lose its services while still running.
    await app.stop();
    await services.close();
  }
}

async function openNewBoard(page: TestPage, number: number): Promise<void> {
  const params = { mode: "create", name: `Board ${number}`, markdown: "# Sales\n\n- **Orders**: 12", sessionId: "s" };
  await page.call("agentAPI.control", { resource: "board", action: "publish", params });
  // The tree hears of a new board when it is read again.
  await page.click("nav[aria-label=Analysis] input");
  // The field may still hold the previous board's name; typing over the selection replaces it.
  await page.press("Control+a");
  await page.type(params.name);
  // Enter takes the highlighted hit, so there has to be one.
  await page.waitFor("[role=option][data-highlighted]");
  await page.press("Enter");
  // The title tells this board's frame from that of the board which was in front before.
  await page.waitFor(`[role=tabpanel]:not([hidden]) iframe[title="${params.name}"][data-loaded]`);
}

async function timeWaysBack(page: TestPage): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await openPage(page, "home");
    await page.waitFor("[data-slot=home]");
    times.push(await page.evaluate(timeWayBack));
  }
  // With nine rounds this is the fifth time in order, so a single slow round hardly moves it.
  return median(times);
}

/** Runs in the page: until the last tab's board has loaded. */
async function timeWayBack(): Promise<number> {
  const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));
  // Lets what leaving the boards has set off settle, before the clock starts.
  await pause(400);
  // The tab opened last is the one that was on screen before Home.
  const tab = [...document.querySelectorAll<HTMLElement>("[data-slot=tab-bar] [role=tab]")].at(-1);
  const began = performance.now();
  tab?.click();
  while (!document.querySelector("[role=tabpanel]:not([hidden]) iframe[data-loaded]")) {
    if (performance.now() - began > 20_000) throw new Error("The board hasn't come back");
    // Even a pause of zero gives the page its turn. Without it the loop would block the loading it
    // waits for.
    await pause();
  }
  return performance.now() - began;
}
