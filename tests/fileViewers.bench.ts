/*
 * Measures two heavy files in one signed-in window: how soon a large CSV shows its first cells,
 * and how much memory a long scanned PDF leaves in use. Each measurement writes its own file into
 * the application's home, opens it in a file tab and returns a figure beside a yardstick taken in
 * the same window. The CSV runs first and the PDF after it, once the window has been given a fixed
 * size. Functions handed to `evaluate` run in the page, so they get all they need as arguments.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { LaunchedApp } from "@korvane/shell/testing";
import { median, range } from "es-toolkit";
import { megabytesOf } from "../packages/shell/src/chromium/checks/shell.bench.ts";
import { benchSignedIn, openFileTab, timeReturns } from "./fileTabBench.ts";
import { pdfText, writePdf } from "./writePdf.ts";

const ORDERS = 200_000;
const SCANS = 300;
const SCAN = { width: 1240, height: 1754 };
const OPENINGS = 5;
const CELL = "[role=gridcell]";
/**
 * The scroll distance from one page to the next. It has to fit the height at which the list lays
 * out a page in the window size set below, or the steps drift away from the pages.
 */
const PAGE_HEIGHT = 1279;
const PDF_LIST = "[data-slot=file-viewer] [data-preview-scroll]";

export default function measure() {
  return benchSignedIn(async (app) => {
    await app.test.page().resize(1500, 900);
    return [await measureCsv(app), await measureScans(app)];
  });
}

async function measureCsv(app: LaunchedApp) {
  const path = join(app.home, "orders.csv");
  // Each row differs by its number: 123456 ends the first field, gives 00456 in the second and, as
  // 123456 % 97 is 72, a price of 72.50. The Chinese words make the decoder handle characters of
  // several bytes.
  const order = (number: number) =>
    `2025060212345${number},00${number % 1000},2025-06-02,Garden hose 20 m 浇水管,${number % 97}.50,shipped,Hamburg,DE\n`;
  const text = range(ORDERS).map(order).join("");
  writeFileSync(path, text);
  await openFileTab(app, path, CELL);
  const times = await timeReturns(app.test.page(), CELL, OPENINGS);
  // Only one line crosses into the page, which repeats it there, so the whole text needn't be
  // sent.
  const splitting = await app.test.page().evaluate(timeSplitting, order(123_456), ORDERS, OPENINGS);
  return {
    what: `CSV file of ${Math.round(Buffer.byteLength(text) / 1e6)} MB: from the click to its first cells`,
    value: median(times),
    unit: "ms",
    yardstick: { what: "decoding and splitting its text", value: median(splitting) },
    goal: 15,
  };
}

/** Runs in the page. */
function timeSplitting(line: string, lines: number, count: number): number[] {
  const bytes = new TextEncoder().encode(line.repeat(lines));
  return Array.from({ length: count }, () => {
    const began = performance.now();
    const rows = new TextDecoder().decode(bytes).split("\n");
    // The closing line break yields one more, empty row, hence "fewer than" and not "unequal". The
    // check also puts the split cells to use.
    if (rows.map((row) => row.split(",")).length < lines) throw new Error("Too few rows");
    return performance.now() - began;
  });
}

async function measureScans(app: LaunchedApp) {
  const size = `${SCAN.width}x${SCAN.height}`;
  const frames = ["-f", "lavfi", "-i", `testsrc2=size=${size}:rate=25`, "-frames:v", String(SCANS)];
  execFileSync("ffmpeg", ["-v", "error", ...frames, "-q:v", "8", join(app.home, "scan-%d.jpg")]);
  const path = join(app.home, "scans.pdf");
  // An image fills a square of one by one, so the matrix stretches it to 595 by 842 points, an A4
  // page. `Q` undoes that before the text is drawn, which would otherwise be stretched as well.
  const content = `q 595 0 0 842 0 0 cm /Scan Do Q ${pdfText("扫描", 60, 760)}`;
  writePdf(
    path,
    range(SCANS).map((index) => ({
      content,
      scan: { ...SCAN, jpeg: readFileSync(join(app.home, `scan-${index + 1}.jpg`)) },
    })),
  );
  await openFileTab(app, path, `${PDF_LIST} canvas`);

  // `to` is left out: 0 to 10 shows pages 0 through 9. No page is skipped, and memory is read
  // after two quiet seconds.
  const readAsFarAs = async (from: number, to: number) => {
    for (const index of range(from, to)) await app.test.page().evaluate(showPage, PDF_LIST, index * PAGE_HEIGHT);
    await sleep(2000);
    return megabytesOf(app.processIds().filter(isWindow), app.processIds());
  };
  // Has to come before the longer read, which scrolls on from the tenth page in the same list.
  const yardstick = { what: "after the tenth", value: await readAsFarAs(0, 10) };
  const value = await readAsFarAs(10, SCANS);
  return {
    what: `PDF file: the window's memory after ${SCANS} scanned pages`,
    value,
    unit: "MB",
    yardstick,
    goal: 1.2,
  };
}

/**
 * Chromium starts its renderers with this switch. Reading `/proc` ties the measurement to Linux.
 */
const isWindow = (pid: number) => readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("--type=renderer");

/** Runs in the page. Waits until what is in the middle of the list has been drawn. */
async function showPage(list: string, top: number): Promise<void> {
  const box = document.querySelector(list);
  const { top: edge = 0, height = 0 } = box?.getBoundingClientRect() ?? {};
  box?.scrollTo(0, top);
  // With the list's edge at 100 and a height of 800, a canvas must start above 500 and end below
  // it.
  const isDrawn = () =>
    [...document.querySelectorAll(`${list} canvas`)].some((canvas) => {
      const { top, bottom } = canvas.getBoundingClientRect();
      return top < edge + height / 2 && bottom > edge + height / 2;
    });
  // Leaves the page a moment to respond to the scrolling before the first look.
  await new Promise((resolve) => setTimeout(resolve, 20));
  while (!isDrawn()) await new Promise((resolve) => setTimeout(resolve, 5));
}
