/*
 * Measures what the application costs when it is left open: memory and processor time while idle,
 * and memory after its pages were opened and closed again and again. A bare browser on an empty
 * page goes through the same idle measurement first, so its figures can stand as the yardstick for
 * memory and be subtracted from the processor time. One launch of the application then serves the
 * idle minute and the rounds of pages, in that order, because opened pages would distort the idle
 * figures. Each reading waits for things to settle first, so a run takes minutes.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { startLocalServices } from "@korvane/local-services";
import { type LaunchedApp, launchApp } from "@korvane/shell/testing";
import { megabytesOf, processorSecondsOf, withBareBrowser } from "../packages/shell/src/chromium/checks/shell.bench.ts";
import { ASSISTANT, sendFromComposer } from "./composerInWindow.ts";
import { HOME_FIELD } from "./homeInWindow.ts";

/**
 * This is the built script, not the sources: build before measuring, or an older build is what
 * gets measured.
 */
const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
/** By then caches are written, and the agent has done what follows a chat. */
const SETTLE_MS = 40_000;
/**
 * Long enough to make small loads visible: one processor second in it comes to 1 / 60 * 100, about
 * 1.7 % of a core.
 */
const IDLE_SECONDS = 60;
/**
 * Counts the first round too, after which the yardstick is taken, so nine more lie between the two
 * readings.
 */
const ROUNDS = 10;
const BARE = "the same browser, empty page";

/** What the application costs somebody who leaves it open all day. */
export default async function measure() {
  // Holds the empty page and the files that are previewed later, and goes in the finally block
  // even when a measurement throws.
  const folder = mkdtempSync(join(tmpdir(), "all-day-"));
  const emptyPage = join(folder, "empty.html");
  writeFileSync(emptyPage, "<!doctype html><h1>Empty</h1>");
  try {
    const bare = await withBareBrowser(pathToFileURL(emptyPage).href, undefined, (_, pids) => measureIdleMinute(pids));
    const ours = await measureDay(folder);
    return [
      {
        what: "application: memory signed in, on Home with a chat open",
        value: ours.idle.megabytes,
        unit: "MB",
        yardstick: { what: BARE, value: bare.megabytes },
        goal: 1.7,
      },
      {
        what: "application: processor time in an idle minute, above the bare browser's",
        value: ours.idle.percentOfCore - bare.percentOfCore,
        unit: "% of a core",
        goal: 2,
      },
      {
        what: `application: memory after every kind of page was opened and closed ${ROUNDS} times`,
        value: ours.megabytesAfter,
        unit: "MB",
        yardstick: { what: "after the first time", value: ours.megabytesAfterFirst },
        goal: 1.1,
      },
    ];
  } finally {
    // Removing a folder can fail for a moment while something still has a file in it open, hence
    // the retries.
    rmSync(folder, { recursive: true, maxRetries: 5 });
  }
}

async function measureDay(folder: string) {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: services.env });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await sendFromComposer(page, "Hello");
    await page.waitFor(`${ASSISTANT} [data-slot=thread]`);
    await page.click("[data-nav-item=home]");
    await page.waitFor(`${HOME_FIELD}:focus`);
    // Its cursor would blink all the time.
    await page.evaluate(() => document.querySelector<HTMLElement>(":focus")?.blur());
    // Comes before any other page is opened, with the chat beside Home and nothing focused.
    const idle = await measureIdleMinute(app.processIds);

    // The "Hello" above made this session, and the replay page needs its id in the link.
    const [session] = (await page.call("agentAPI.chat.getSessionList")).items;
    const links = linksToPages(folder, session?.sessionId);
    await openAndClose(app, links);
    const megabytesAfterFirst = await settledMegabytes(app.processIds);
    // Starts at 1 because the round above was number 0.
    for (let round = 1; round < ROUNDS; round++) await openAndClose(app, links);
    return { idle, megabytesAfterFirst, megabytesAfter: await settledMegabytes(app.processIds) };
  } finally {
    // The application goes first, so that it doesn't run on without its services.
    await app.stop();
    await services.close();
  }
}

/** The memory is that at the minute's end: only then has the garbage of the last steps been collected. */
async function measureIdleMinute(processIds: () => number[]) {
  await sleep(SETTLE_MS);
  // The counter is cumulative, so only the difference counts: 1.5 seconds more after the minute is
  // 2.5 % of a core. The process ids are asked for anew at each reading.
  const before = processorSecondsOf(processIds());
  await sleep(IDLE_SECONDS * 1000);
  const percentOfCore = ((processorSecondsOf(processIds()) - before) / IDLE_SECONDS) * 100;
  return { megabytes: megabytesOf(processIds()), percentOfCore };
}

async function settledMegabytes(processIds: () => number[]): Promise<number> {
  await sleep(SETTLE_MS);
  return megabytesOf(processIds());
}

function linksToPages(folder: string, sessionId: string): string[] {
  const files = Object.entries({ "notes.md": "# Notes\n", "code.ts": "export {};\n", "sales.csv": "a,b\n1,2\n" });
  const previews = files.map(([name, text]) => {
    writeFileSync(join(folder, name), text);
    // The path goes in encoded, since a separator or a space in it would otherwise change the
    // link.
    return `file-preview?path=${encodeURIComponent(join(folder, name))}`;
  });
  const pages = ["inbox", "analysis", "skills", "appstore", "settings", `agent-tools-replay?sessionId=${sessionId}`];
  return [...pages, ...previews].map((link) => `korvane://${link}`);
}

/**
 * One round: nine links and two places from the navigation are each opened and closed, and Home
 * comes last and stays open, so the next round starts from the same state.
 */
async function openAndClose({ test }: LaunchedApp, links: string[]): Promise<void> {
  const page = test.page();
  const close = async () => {
    // Long enough for a page's first content.
    await sleep(500);
    await page.press("Control+w");
  };
  for (const link of links) {
    await test.emit("open-url", link);
    await close();
  }
  for (const place of ["browser", "scheduled-tasks", "home"]) {
    await page.click(`[data-nav-item=${place}]`);
    if (place !== "home") await close();
  }
  await page.waitFor(HOME_FIELD);
}
