/*
 * Measures the time from a click to the first letter in Home's composer, and sets it against the
 * same for a new chat in the panel. Local services stand behind the application, and a visitor is
 * signed in before the rounds begin. Each round times both places in the same window, and the
 * medians are reported, with the chat as the yardstick. Both the application and the services are
 * stopped even when a step throws.
 */
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import { median } from "es-toolkit";
import { sendFromComposer } from "./composerInWindow.ts";

/**
 * With an odd number the median is one of the measured values, here the fifth in order, and a
 * single slow round hardly moves it.
 */
const ROUNDS = 9;

export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    // Leaves a session in the list, which each round clicks first.
    await sendFromComposer(page, "Hello");
    await page.resize(1525, 900);
    await page.waitFor("[data-slot=home] article");
    const home: number[] = [];
    const chat: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // "New session" does nothing while an untouched one is shown.
      await page.click("nav[aria-label=Sessions] li button[title]");
      // Home has to be left, or its composer would be there before the click that is timed.
      await page.click("[data-nav-item=inbox]");
      home.push(await page.evaluate(timeFirstLetter, "[data-nav-item=home]", "[data-slot=home]"));
      chat.push(await page.evaluate(timeFirstLetter, 'button[aria-label="New session"]', "[aria-label=Assistant]"));
    }
    return [
      {
        what: "home: from the click on Home to the first typed letter",
        value: median(home),
        unit: "ms",
        yardstick: { what: "the same for a new chat in the panel", value: median(chat) },
        goal: 1.5,
      },
    ];
  } finally {
    await app.stop();
    await services.close();
  }
}

/** Runs in the page. The letter is typed in a task of its own, as a key is, once a fresh composer has the focus. */
async function timeFirstLetter(button: string, region: string): Promise<number> {
  const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));
  const field = `${region} [role=textbox][contenteditable=true]`;
  await pause(400);
  // The composer from before the click, or null. As long as it has the focus the loop goes on, so
  // the time ends at a new element and not at the old one.
  const earlier = document.querySelector(field);
  const control = document.querySelector<HTMLElement>(button);
  const began = performance.now();
  // A click from a script doesn't move the focus as one with the mouse does.
  control?.focus();
  control?.click();
  do {
    if (performance.now() - began > 10_000) throw new Error(`No fresh composer took the focus in ${region}`);
    await pause();
  } while (document.activeElement === earlier || !document.activeElement?.matches(field));
  document.execCommand("insertText", false, "a");
  const ms = performance.now() - began;
  // Past the measurement: the letter is removed again, so that the next round doesn't find it in
  // the composer.
  await pause(50);
  document.execCommand("selectAll");
  document.execCommand("delete");
  return ms;
}
