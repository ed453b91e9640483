import { randomUUID } from "node:crypto";
import { errands } from "./errands.ts";
import { inTrialBrowsers } from "./inTrialBrowsers.ts";
import type { TrialBrowser } from "./TrialBrowser.ts";

export interface ErrandResult {
  name: string;
  succeeded: number;
  tries: number;
  /** Of those that succeeded; null when none did. */
  medianMs: number | null;
  errors: string[];
}

const ROUNDS = 3;

/** Does whole errands several times over in each browser, and prints how many succeed, and how fast. */
export async function runEval(): Promise<ErrandResult[]> {
  const results = await inTrialBrowsers(randomUUID(), doErrands);
  for (const { name, succeeded, tries, medianMs, errors } of results) {
    console.log(`[Eval] ${succeeded}/${tries} ${name}${medianMs === null ? "" : ` (${medianMs}ms)`}`);
    for (const error of new Set(errors)) console.log(`    ${error}`);
  }
  return results;
}

async function doErrands(browser: TrialBrowser): Promise<ErrandResult[]> {
  const results: ErrandResult[] = [];
  for (const [errand, run] of Object.entries(errands)) {
    const times: number[] = [];
    const errors: string[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const { durationMs, error } = await browser.attempt(() => browser.open("/").then(() => run(browser)));
      if (error === undefined) times.push(durationMs);
      else errors.push(error);
    }
    const medianMs = times.sort((one, other) => one - other)[Math.floor(times.length / 2)] ?? null;
    const name = `${errand} in ${browser.place.name}`;
    results.push({ name, succeeded: times.length, tries: ROUNDS, medianMs, errors });
  }
  // It has told its results, whether or not it can be closed.
  await browser.attempt(() => browser.close());
  return results;
}
