/*
 * Measures the slow cases of the file code on generated data: paging a large CSV, serving a large
 * report and searching a large project. Each part writes its own files below one temporary folder,
 * which is removed even when a measurement fails. The parts run one after another, so that none
 * disturbs the times or the heap of the next.
 */
import { appendFileSync, createReadStream, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { toFilePreviewPathUrl } from "@korvane/protocol";
import { createTestShell } from "@korvane/shell/testing";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { registerFilePreviewProtocol } from "./filePreviewProtocol.ts";
import { readCsvPage } from "./readCsvPage.ts";
import { searchProjectFiles } from "./searchProjectFiles.ts";

export default async function measure() {
  const folder = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  try {
    return [
      ...(await measureCsv(join(folder, "orders.csv"))),
      ...(await measureReport(join(folder, "report.html"))),
      await measureSearch(join(folder, "project")),
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function measureCsv(path: string) {
  writeFileSync(path, "order,date,product,price,status\n");
  // Written in blocks of 10,000 rows, so the whole text is never held in memory. Each fourth row
  // has a quoted cell with a comma in it, which a scan must not take for a separator.
  for (let first = 0; first < 1_000_000; first += 10_000) {
    const row = (n: number) =>
      `${n},2025-06-02,${n % 4 ? "Garden hose 20 m" : '"保温杯, 500 ml"'},${n % 97}.50,shipped\n`;
    appendFileSync(path, Array.from({ length: 10_000 }, (_, index) => row(first + index)).join(""));
  }
  const lastPage = () => readCsvPage(path, { page: 10_000 });
  const readOnce = async () => {
    for await (const _text of createReadStream(path, "utf8"));
  };

  // Comes before the timings, so the heap is watched during the first read of the file.
  const { megabytes } = await watch(lastPage);

  const yardstick = { what: "reading and decoding it", value: await fastestMs(readOnce) };
  return [
    { what: "last page of a million-row CSV", value: await fastestMs(lastPage), unit: "ms", yardstick, goal: 2 },
    { what: "heap growth while paging that 50 MB file", value: megabytes, unit: "MB" },
  ];
}

/** A page whose pictures have to be rewritten on the way. */
async function measureReport(path: string) {
  // The local image makes the protocol take the path that rewrites the page, instead of passing it
  // through.
  writeFileSync(path, '<img src="file:///chart.png"><table>');
  const row = '<tr><td class="order">2025-06-02</td><td>保温杯, 500 ml</td><td>19.50</td></tr>\n';
  for (let written = 0; written < 50; written++) appendFileSync(path, row.repeat(1e6 / row.length));
  const shell = createTestShell();
  let answer = async (_request: Request, _frame: string) => new Response();
  // Has to be replaced before registration, which hands over its handler at once.
  shell.previews.handle = (handler) => {
    answer = handler;
  };
  registerFilePreviewProtocol(shell);
  const { megabytes, longestPause } = await watch(async () => {
    const { body } = await answer(new Request(toFilePreviewPathUrl(path)), "");
    // The body is a stream, so the work is done only while somebody reads it.
    for await (const _piece of body ?? []);
  });
  return [
    { what: "heap growth while a 50 MB report is served", value: megabytes, unit: "MB" },
    { what: "longest pause of the main process meanwhile", value: longestPause, unit: "ms", goal: 50 },
  ];
}

/** How far the heap grows during the work, and how long it keeps everything else waiting. */
async function watch(work: () => Promise<unknown>): Promise<{ megabytes: number; longestPause: number }> {
  // Exists only when Node is started with the garbage collector exposed; otherwise the baseline
  // may include garbage.
  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  let peak = before;
  let last = performance.now();
  let longestPause = 0;
  // The timer can't fire while other code holds the thread, so a late tick reveals a pause: ticks
  // at 10 and 45 ms count as 35.
  const sampler = setInterval(() => {
    const now = performance.now();
    longestPause = Math.max(longestPause, now - last);
    last = now;
    peak = Math.max(peak, process.memoryUsage().heapUsed);
  }, 1);
  await work();
  clearInterval(sampler);
  return { megabytes: (peak - before) / 1e6, longestPause };
}

async function measureSearch(project: string) {
  // 200 folders with 500 files each make the 100,000. Names such as "report-0-0.md" contain r, m
  // and d in this order, so none is ruled out early.
  const folders = Array.from({ length: 200 }, (_, index) => join(project, `part-${index}`));
  for (const [part, folder] of folders.entries()) {
    mkdirSync(folder, { recursive: true });
    for (let index = 0; index < 500; index++) writeFileSync(join(folder, `report-${index}-${part}.md`), "");
  }
  const listOnly = () => Promise.all(folders.map((folder) => readdir(folder, { withFileTypes: true })));
  return {
    what: "project search, 100,000 files that all match",
    value: await fastestMs(() => searchProjectFiles(project, "rmd")),
    unit: "ms",
    yardstick: { what: "listing the folders", value: await fastestMs(listOnly) },
  };
}
