import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { memoriesIn } from "./memories.fixture.ts";

const MEMORY_COUNT = 10_000;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-memories-"));
  const { store, memories, save } = memoriesIn(home);
  try {
    // The hard case: half of all memories share words with each request.
    store.atomically(() => {
      for (let product = 0; product < MEMORY_COUNT / 2; product++) {
        save(`The stock of product P${product} must last ${product % 9} weeks.`);
        save(`商品 P${product} 的库存至少要保留 ${product % 9} 周。`);
      }
    });
    const figure = (what: string, work: () => unknown) => {
      return { what: `${what}, among 10,000 memories`, value: fastestMs(work), unit: "ms", goal: 20 };
    };
    return [
      figure("recall for an English request", () => memories.recall(["How long does the stock of P4711 last?"])),
      figure("recall for a Chinese request", () => memories.recall(["商品 P4711 的库存还能卖多久？"])),
      figure("a page for the settings", () => memories.list({ status: "active", page: 1, pageSize: 100 })),
    ];
  } finally {
    store.close();
    rmSync(home, { recursive: true });
  }
}

function fastestMs(work: () => unknown): number {
  const runs = Array.from({ length: 10 }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return Math.min(...runs);
}
