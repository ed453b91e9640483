/*
 * Times a keystroke in a long message, in the built app against local services. It signs in,
 * focuses the message field, runs the timing script inside the page and reports the composer's
 * time beside the bare editor's. App and services are shut down even when a step throws.
 */
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import timeKeystrokes from "./timeKeystrokes.page.ts?script";

type Times = { composerMs: number; bareMs: number };

const MAIN_SCRIPT = join(import.meta.dirname, "../../../../../../dist/main/main.js");
const FIELD = '[aria-label="Assistant"] [role=textbox][contenteditable=true]';
const LINE = "Garden lights are the slowest group, with 43 weeks of stock at the pace of the last eight weeks now.";

export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.click(FIELD);
    // The script is pasted in as source text, since the function has to run in the page, where
    // nothing from this module exists.
    const step = new Function("field", "lines", `return (${timeKeystrokes})(field, lines);`) as () => Promise<Times[]>;
    // 500 lines of 100 characters make the 50 kB.
    const rounds = await page.evaluate(step, FIELD, Array(500).fill(LINE));
    return [
      {
        what: "composer: a keystroke in 50 kB of text",
        value: Math.min(...rounds.map(({ composerMs }) => composerMs)),
        unit: "ms",
        yardstick: { what: "the bare editor", value: Math.min(...rounds.map(({ bareMs }) => bareMs)) },
        goal: 1.5,
      },
    ];
  } finally {
    await app.stop();
    await services.close();
  }
}
