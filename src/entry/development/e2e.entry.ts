/*
 * Runs the end-to-end tests and posts their results to the parent, if there is one; a failure is
 * printed and exits with code 1.
 */
import { runE2ETests } from "@korvane/browser-mode-client/e2e";
import type { TestRunResultMessage } from "@korvane/protocol";
import { parentPort } from "@korvane/shell/helper";

const RUNNER_ID = "6f1d3c52-8a0e-4b7f-9c41-2e5b7a90d316";

try {
  const results = await runE2ETests(RUNNER_ID);
  parentPort?.postMessage({ type: "test:done", results } satisfies TestRunResultMessage);
} catch (error) {
  console.error("[e2e-entry] fatal:", error);
  process.exit(1);
}
