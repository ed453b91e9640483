/*
 * Runs the evaluation, posts its results to the parent and exits with 0, or prints the failure and
 * exits with 1.
 */
import { runEval } from "@korvane/browser-mode-client/eval";
import type { TestRunResultMessage } from "@korvane/protocol";
import { parentPort } from "@korvane/shell/helper";

try {
  const results = await runEval();
  parentPort?.postMessage({ type: "eval:done", results } satisfies TestRunResultMessage);
  process.exit(0);
} catch (error) {
  console.error("[eval-entry] fatal:", error);
  process.exit(1);
}
