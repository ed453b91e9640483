import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { gzipSync } from "node:zlib";
import { type LocalServices, startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import { median, megabytesOf, startBareBrowser } from "../packages/shell/src/chromium/checks/shell.bench.ts";

type Start = Awaited<ReturnType<typeof startBareBrowser>>;

const DIST = join(import.meta.dirname, "../dist");
const MAIN_SCRIPT = join(DIST, "main/main.js");
const STARTS = 7;
const SETTLE_MS = 2000;
/** The yardstick inherits no variables, and where this one is set, Node takes 50 ms longer to reach its first line. */
const PLAIN_NODE = { NODE_EXTRA_CA_CERTS: "" };

export default async function measure() {
  const folder = mkdtempSync(join(tmpdir(), "first-screen-"));
  const emptyPage = join(folder, "empty.html");
  writeFileSync(emptyPage, "<!doctype html><h1>Empty</h1>");
  const services = await startLocalServices();
  const ours: Start[] = [];
  const bare: Start[] = [];
  try {
    for (let round = 0; round < STARTS; round++) {
      ours.push(await startKorvane(services));
      bare.push(await startBareBrowser(pathToFileURL(emptyPage).href));
    }
  } finally {
    await services.close();
    rmSync(folder, { recursive: true });
  }
  const compare = (key: keyof Start) => ({
    value: median(ours.map((start) => start[key])),
    yardstick: { what: "the same browser, empty page", value: median(bare.map((start) => start[key])) },
  });
  return [
    { what: "application: start to painted first screen", ...compare("ms"), unit: "ms", goal: 1.7 },
    { what: "application: memory on the sign-in screen", ...compare("megabytes"), unit: "MB", goal: 1.5 },
    { what: "application: first-load script, compressed", value: firstLoadKilobytes(), unit: "kB", goal: 400 },
  ];
}

async function startKorvane(services: LocalServices): Promise<Start> {
  const began = Date.now();
  const app = await launchApp(MAIN_SCRIPT, { env: { ...services.env, ...PLAIN_NODE } });
  try {
    // Asked late, as the yardstick is: the page knows when it was painted, and until then it is left alone.
    await sleep(SETTLE_MS);
    const page = app.test.page();
    const ms = (await page.evaluate(firstContent)) - began;
    await sleep(SETTLE_MS);
    return { ms, megabytes: megabytesOf(app.processIds()) };
  } finally {
    await app.stop();
  }
}

/** Runs in the page. A painted background doesn't count. */
export function firstContent(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      for (const { startTime } of list.getEntriesByName("first-contentful-paint"))
        resolve(performance.timeOrigin + startTime);
    }).observe({ type: "paint", buffered: true });
  });
}

/** The scripts that the page itself names: its entry, and all that this imports at once. */
function firstLoadKilobytes(): number {
  const read = (name: string) => readFileSync(join(DIST, "renderer", name));
  const scripts = String(read("index.html")).match(/assets\/[^"]+\.js/g) ?? [];
  return scripts.reduce((sum, name) => sum + gzipSync(read(name)).length, 0) / 1000;
}
