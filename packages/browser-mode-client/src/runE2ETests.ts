import { BROWSER_TOOLS, type TestResult } from "@korvane/protocol";
import { inTrialBrowsers } from "./inTrialBrowsers.ts";
import type { TrialBrowser } from "./TrialBrowser.ts";
import { toolChecks } from "./toolChecks.ts";

/** Takes each browser tool to the plain browser and to a store's. The runner's id counts as the agent session. */
export function runE2ETests(runnerId: string): Promise<TestResult[]> {
  return inTrialBrowsers(runnerId, tryTools);
}

async function tryTools(browser: TrialBrowser): Promise<TestResult[]> {
  const results: TestResult[] = [];
  for (const [tool, check] of Object.entries(toolChecks)) {
    const { durationMs, error } = await browser.attempt(() => check(browser));
    const outcome = error === undefined ? { passed: true } : { passed: false, error };
    results.push({ name: `${tool} in ${browser.place.name}`, durationMs, ...outcome });
    // Each of the others would only try to start it again.
    if (tool === BROWSER_TOOLS.RUNTIME_OPEN && error !== undefined) return [...results, ...untried(browser)];
  }
  return results;
}

function untried({ place }: TrialBrowser): TestResult[] {
  const tools = Object.keys(toolChecks).filter((tool) => tool !== BROWSER_TOOLS.RUNTIME_OPEN);
  const error = "Not tried, since the browser did not start";
  return tools.map((tool) => ({ name: `${tool} in ${place.name}`, passed: false, durationMs: 0, error }));
}
