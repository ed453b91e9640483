/*
 * Compares how long a Markdown file of 1 MiB takes to show its first heading with one of 100 kB.
 * Both are generated into the home of a signed-in application and opened in a tab, and the median
 * of several returns to it counts.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { median, range } from "es-toolkit";
import { benchSignedIn, openFileTab, timeReturns } from "./fileTabBench.ts";

const OPENINGS = 7;
const HEADING = "[data-slot=markdown-document] h2";

export default function measure() {
  return benchSignedIn(async (app) => {
    async function firstScreenMs(name: string, length: number): Promise<number> {
      const path = join(app.home, name);
      writeFileSync(path, reportOf(length));
      await openFileTab(app, path, `[data-slot=file-header] [title="${name}"]`);
      return median(await timeReturns(app.test.page(), HEADING, OPENINGS));
    }

    const yardstick = { what: "of 100 kB", value: await firstScreenMs("short.md", 100_000) };
    const value = await firstScreenMs("long.md", 2 ** 20);
    return [
      { what: "Markdown file of 1 MiB: from the click to its first screen", value, unit: "ms", yardstick, goal: 1.5 },
    ];
  });
}

function reportOf(length: number): string {
  const section = (week: number) =>
    `## Week ${week}\n\n${"Sales **rose** in [the shop](https://shop.example), and stock held. ".repeat(4)}\n\n- lamps\n- chairs\n\n| item | sold |\n| - | - |\n| lamp | 12 |\n\n`;
  // A section is longer than 300 characters, so there are always enough to cut from. The text is
  // plain ASCII, which makes characters equal bytes.
  return range(Math.ceil(length / 300))
    .map(section)
    .join("")
    .slice(0, length);
}
