/*
 * Measures how long a keystroke takes in the plan tab with a long plan, next to the same in a bare
 * editor. It starts local services and the app, signs in, sends a chat message to get a session
 * with a plan, overwrites that plan with a long text and opens it. A script run in the page then
 * does the timing.
 */
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import timePlanTyping from "./timePlanTyping.page.ts?script";

type Times = { tabMs: number; bareMs: number };

const MAIN_SCRIPT = join(import.meta.dirname, "../../../../dist/main/main.js");
const CHAT = '[aria-label="Assistant"]';
const FIELD = '[aria-label="Plan markdown"]';
const SECTION = `## Garden lights

They are the **slowest group**, with 43 weeks of stock at the pace of the last eight weeks.

1. Lower their prices by 10% for one week.
2. Check the stock again, and report.

Then decide on the next order of the season together with the warehouse.

`;

export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.click(`${CHAT} [role=textbox][contenteditable=true]`);
    await page.type("plan");
    await page.click(`${CHAT} button[aria-label="Send"]:enabled`);
    await page.waitFor(`${CHAT} [data-slot=decision-card]`);
    const { items } = await page.call("agentAPI.chat.getSessionList", {});
    // Rounds up to whole sections, so the plan has at least 50,000 characters. It is written
    // before the tab opens, which then loads the long text.
    await page.call("desktopAPI.plan.write", items[0].sessionId, SECTION.repeat(Math.ceil(50_000 / SECTION.length)));
    await page.click(`${CHAT} button[aria-label^="Open plan"]`);
    await page.waitFor(FIELD);
    // The script's source becomes part of a function built from text, which therefore relies on
    // nothing in this module's scope.
    const step = new Function("field", `return (${timePlanTyping})(field);`) as () => Promise<Times[]>;
    const rounds = await page.evaluate(step, FIELD);
    // The fastest round is the one least disturbed by other work. Both minimums are taken on their
    // own and may come from different rounds.
    return [
      {
        what: "plan tab: a keystroke in a plan of 50 kB",
        value: Math.min(...rounds.map(({ tabMs }) => tabMs)),
        unit: "ms",
        yardstick: { what: "the bare editor", value: Math.min(...rounds.map(({ bareMs }) => bareMs)) },
        goal: 1.5,
      },
    ];
  } finally {
    // The app stops first, as it runs against the services.
    await app.stop();
    await services.close();
  }
}
