/*
 * Measures how long a start takes until a letter can be typed, next to the start of a bare browser
 * on an empty page. One preparing run signs in, opens ten tabs and quits; the timed starts then
 * reuse the home folder that it left, so they depend on it having finished. Both kinds of start
 * take turns, and the medians are what is returned.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type LocalServices, startLocalServices } from "@korvane/local-services";
import { type LaunchedApp, launchApp } from "@korvane/shell/testing";
import { median } from "es-toolkit";
import { startBareBrowser } from "../packages/shell/src/chromium/checks/shell.bench.ts";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";
import { HOME_FIELD } from "./homeInWindow.ts";

const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
/**
 * An odd count makes the median a time that was really measured: the fourth of seven in order.
 */
const STARTS = 7;
/**
 * The link that opens each page, and the exact title its tab must show. With the five files below
 * they make the ten tabs.
 */
const PAGES = {
  inbox: "Inbox",
  analysis: "Analysis - Home",
  skills: "Skills",
  appstore: "App Store",
  settings: "Settings",
};
const FILES = ["monday.md", "tuesday.md", "wednesday.md", "thursday.md", "friday.md"];

/** What people do every morning: the application finds them signed in, with yesterday's tabs, and they begin to type. */
export default async function measure() {
  const folder = mkdtempSync(join(tmpdir(), "morning-start-"));
  const emptyPage = join(folder, "empty.html");
  writeFileSync(emptyPage, "<!doctype html><h1>Empty</h1>");
  const services = await startLocalServices();
  try {
    await leaveTabs(services, folder);
    const [ours, bare]: [number[], number[]] = [[], []];
    // Taking turns lets a slow spell of the machine fall on both series.
    for (let round = 0; round < STARTS; round++) {
      ours.push(await startAndType(services, folder));
      bare.push((await startBareBrowser(pathToFileURL(emptyPage).href)).ms);
    }
    return [
      {
        what: "application: signed in with ten tabs, start to the first letter in the home composer",
        value: median(ours),
        unit: "ms",
        yardstick: { what: "the same browser, empty page painted", value: median(bare) },
        goal: 2.5,
      },
    ];
  } finally {
    await services.close();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  }
}

async function leaveTabs(services: LocalServices, folder: string): Promise<void> {
  const app = await launch(services, folder);
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.waitFor(HOME_FIELD);
    for (const [link, title] of Object.entries(PAGES)) await openTab(app, link, title);
    for (const name of FILES) {
      const path = join(folder, name);
      writeFileSync(path, "# Notes\n");
      await openTab(app, `file-preview?path=${encodeURIComponent(path)}`, name);
    }
    // Home goes to the front last, because the timed starts type into its composer.
    await page.click("[data-nav-item=home]");
    await app.quit();
  } finally {
    await app.stop();
  }
}

async function openTab({ test }: LaunchedApp, link: string, title: string): Promise<void> {
  await test.emit("open-url", `korvane://${link}`);
  await waitUntil(title, () => test.page().evaluate(isInFront, title));
}

async function startAndType(services: LocalServices, folder: string): Promise<number> {
  // Both ends are read with `Date.now()`, here in Node and later in the page, so they can be
  // subtracted across the two processes.
  const began = Date.now();
  const app = await launch(services, folder);
  try {
    const typedAt = await app.test.page().evaluate(typeFirstLetter, HOME_FIELD);
    // The time is already taken here, so waiting for a restored tab adds nothing to the figure.
    await app.test.page().waitFor("[data-slot=tab-bar] [role=tab]");
    await app.quit();
    return typedAt - began;
  } finally {
    await app.stop();
  }
}

/** The yardstick inherits no variables, and where the second one is set, Node takes 50 ms longer to reach its first line. */
function launch(services: LocalServices, folder: string): Promise<LaunchedApp> {
  const env = { ...services.env, NODE_EXTRA_CA_CERTS: "" };
  return launchApp(MAIN_SCRIPT, { env, home: join(folder, "home"), state: { secureStorage: true } });
}

/** Runs in the page. */
function isInFront(title: string): boolean {
  return document.querySelector("[data-slot=tab-bar] [aria-selected=true]")?.textContent === title;
}

/** Runs in the page, from its first moment on. Gives the time at which a typed letter stood in the composer. */
async function typeFirstLetter(field: string): Promise<number> {
  for (;;) {
    const composer = document.querySelector<HTMLElement>(field);
    const before = composer?.textContent;
    composer?.focus();
    // A command that reports success isn't enough: the text must have changed too. Until then it
    // tries again after 10 ms, looking the composer up anew, since it may be missing or replaced.
    if (composer && document.execCommand("insertText", false, "a") && composer.textContent !== before) break;
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  const typedAt = Date.now();
  // Takes the letter out again, after the time was noted, so that it isn't left for the next
  // start.
  document.execCommand("delete");
  return typedAt;
}
