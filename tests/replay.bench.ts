/*
 * Measures how long the replay panel takes to step to a call with about a million characters of
 * text, against the same text put into an empty frame. It starts local services and the app on a
 * temporary home, writes a short session, and swaps its first tool result for the long text
 * directly in the database. The page is then reloaded and the call opened, and the timing itself
 * runs inside the page. Both medians are returned, the bare one as the yardstick.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import Database from "better-sqlite3";
import { median } from "es-toolkit";
import { MESSAGE_FIELD } from "./composerInWindow.ts";
import { writeLongSession } from "./writeLongSession.ts";

const STEPS = 7;
/**
 * Each line is padded to 49 characters, and the newline makes 50, so 20,000 lines come to 999,999
 * characters, the last line having no newline.
 */
const TEXT = Array.from({ length: 20_000 }, (_, line) =>
  `Order ${line} left the warehouse on time today.`.padEnd(49, "."),
).join("\n");

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const services = await startLocalServices();
  const env = { ...services.env, KORVANE_AGENT_SPEED: "0" };
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env, home });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.waitFor(MESSAGE_FIELD);
    await page.resize(1525, 800);
    await writeLongSession(page, "hello", 2);
    enlargeFirstResult(home);
    // The database was changed behind the page's back, so the page has to load the session anew.
    await page.reload();
    await page.click("nav li button[title]");
    await page.click("button[aria-label^=Execution]");
    await page.evaluate(clickFirstChip);
    await page.waitFor("[data-slot=replay-result] pre");
    const { stepped, bare } = await page.evaluate(timeSteps, STEPS);
    const yardstick = { what: "that text in the bare browser", value: median(bare) };
    return [
      { what: "replay: a step to a call with 1 MB of text", value: median(stepped), unit: "ms", yardstick, goal: 2 },
    ];
  } finally {
    // The app is stopped before the services it was started with, and the folder goes last, when
    // nothing should be using its files.
    await app.stop();
    await services.close();
    rmSync(home, { recursive: true });
  }
}

function enlargeFirstResult(home: string): void {
  const path = readdirSync(home, { recursive: true, encoding: "utf8" }).find((it) => it.endsWith("store.sqlite"));
  const store = new Database(join(home, path ?? ""));
  // The text goes into both the output and its presentation, in the tool result with the lowest
  // rowid, which is the one inserted first here.
  store
    .prepare(`UPDATE message_part SET part = json_set(part, '$.output.data', @text, '$.presentation.data', @text)
      WHERE rowid = (SELECT min(rowid) FROM message_part WHERE part ->> 'type' = 'tool-result')`)
    .run({ text: TEXT });
  store.close();
}

/** Runs in the page. */
async function clickFirstChip(): Promise<void> {
  const buttons = () => [...document.querySelectorAll<HTMLElement>("[data-slot=thread] button")];
  const chip = () => buttons().find(({ textContent }) => /^Searched .*hello 1/.test(textContent ?? ""));
  // Waits up to 100 times 100 ms, about ten seconds. If the chip hasn't come by then, nothing is
  // clicked, and the caller's wait for the result fails.
  for (let tries = 0; !chip() && tries < 100; tries++) await new Promise((resolve) => setTimeout(resolve, 100));
  chip()?.click();
}

/** Runs in the page. The bare text has the same font and width, in a frame without our style sheet. */
async function timeSteps(count: number) {
  // Text, font and width are read before the first step, because stepping away may take this
  // element off the page.
  const shown = document.querySelector("[data-slot=replay-result] pre") as HTMLElement;
  const { textContent, offsetWidth } = shown;
  const style = `font: ${getComputedStyle(shown).font}; white-space: pre-wrap; width: ${offsetWidth}px`;
  const frame = document.body.appendChild(document.createElement("iframe"));
  frame.style.cssText = "position: fixed; inset: 0; width: 600px; height: 600px";
  const bareBody = frame.contentDocument?.body as HTMLElement;
  const step = (label: string) =>
    document.querySelector<HTMLElement>(`button[aria-label="${label} tool call"]`)?.click();
  async function untilPainted(change: () => void): Promise<number> {
    const began = performance.now();
    change();
    // The frame callback runs just before the browser paints, and the timer set in it fires
    // afterwards, so the time includes layout and paint.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - began;
  }
  const times = { stepped: [] as number[], bare: [] as number[] };
  for (let round = 0; round < count; round++) {
    // Stepping away isn't timed. It makes the later step back draw the long text again, and the
    // bare copy is removed before that so that it doesn't add to the work.
    await untilPainted(() => step("Next"));
    const text = Object.assign(document.createElement("pre"), { textContent, style });
    times.bare.push(await untilPainted(() => bareBody.append(text)));
    await untilPainted(() => text.remove());
    times.stepped.push(await untilPainted(() => step("Previous")));
    // Without this check, a step that showed no text would count as a very fast one.
    if (!document.querySelector("[data-slot=replay-result] pre")) throw new Error("The text isn't shown");
  }
  return times;
}
