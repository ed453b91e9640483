import { appendFileSync, createReadStream, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { readCsvPage } from "./readCsvPage.ts";
import { searchProjectFiles } from "./searchProjectFiles.ts";

export default async function measure() {
  const folder = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  try {
    return [...(await measureCsv(join(folder, "orders.csv"))), await measureSearch(join(folder, "project"))];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function measureCsv(path: string) {
  writeFileSync(path, "order,date,product,price,status\n");
  for (let first = 0; first < 1_000_000; first += 10_000) {
    const row = (n: number) =>
      `${n},2025-06-02,${n % 4 ? "Garden hose 20 m" : '"保温杯, 500 ml"'},${n % 97}.50,shipped\n`;
    appendFileSync(path, Array.from({ length: 10_000 }, (_, index) => row(first + index)).join(""));
  }
  const lastPage = () => readCsvPage(path, { page: 10_000 });
  const readOnce = async () => {
    for await (const _text of createReadStream(path, "utf8"));
  };

  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  let peak = before;
  const sampler = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage().heapUsed);
  }, 1);
  await lastPage();
  clearInterval(sampler);

  const yardstick = { what: "reading and decoding it", value: await fastestMs(readOnce) };
  return [
    { what: "last page of a million-row CSV", value: await fastestMs(lastPage), unit: "ms", yardstick, goal: 2 },
    { what: "heap growth while paging that 50 MB file", value: (peak - before) / 1e6, unit: "MB" },
  ];
}

async function measureSearch(project: string) {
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
