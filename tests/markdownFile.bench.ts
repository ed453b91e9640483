import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { buildDeepLink } from "@korvane/protocol";
import { launchApp } from "@korvane/shell/testing";
import { median, range } from "es-toolkit";

const OPENINGS = 7;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env, home });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf("[data-nav-item=inbox]");

    async function firstScreenMs(name: string, length: number): Promise<number> {
      const path = join(home, name);
      writeFileSync(path, reportOf(length));
      await app.test.emit("open-url", buildDeepLink("korvane", "file-preview", { path }));
      await page.waitFor(`[data-slot=file-header] [title="${name}"]`);
      return median(await page.evaluate(timeOpenings, OPENINGS));
    }

    const yardstick = { what: "of 100 kB", value: await firstScreenMs("short.md", 100_000) };
    const value = await firstScreenMs("long.md", 2 ** 20);
    return [
      { what: "Markdown file of 1 MiB: from the click to its first screen", value, unit: "ms", yardstick, goal: 1.5 },
    ];
  } finally {
    await app.stop();
    await services.close();
    rmSync(home, { recursive: true });
  }
}

function reportOf(length: number): string {
  const section = (week: number) =>
    `## Week ${week}\n\n${"Sales **rose** in [the shop](https://shop.example), and stock held. ".repeat(4)}\n\n- lamps\n- chairs\n\n| item | sold |\n| - | - |\n| lamp | 12 |\n\n`;
  return range(Math.ceil(length / 300))
    .map(section)
    .join("")
    .slice(0, length);
}

/** Runs in the page. A tab in the background keeps nothing of its file, so each return reads and parses anew. */
async function timeOpenings(count: number): Promise<number[]> {
  const tab = document.querySelector<HTMLElement>("[data-slot=tab-bar] [role=tab][aria-selected=true]");
  async function click(control: HTMLElement | null, showsFile: boolean) {
    control?.click();
    const headingHeight = () => document.querySelector<HTMLElement>("[data-slot=markdown-document] h2")?.offsetHeight;
    while (Boolean(headingHeight()) !== showsFile) await new Promise((resolve) => setTimeout(resolve));
  }
  const times: number[] = [];
  for (let opening = 0; opening < count; opening++) {
    await click(document.querySelector("[data-nav-item=home]"), false);
    await new Promise((resolve) => setTimeout(resolve, 100));
    const began = performance.now();
    await click(tab, true);
    times.push(performance.now() - began);
  }
  return times;
}
