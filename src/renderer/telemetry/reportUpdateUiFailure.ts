/*
 * Logs a failed step of the update UI to the console and reports it under the update component,
 * told apart by stage and code.
 */
import { pageReporter } from "./pageReporter.ts";

export function reportUpdateUiFailure(stage: string, code: string): void {
  console.error(`[update] ${stage} failed`);
  pageReporter.report(new Error(`Update ${stage} failed`), {
    component: "update",
    operation: "update_ui",
    stage,
    code,
  });
}
