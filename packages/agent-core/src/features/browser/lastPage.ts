import { BrowserSnapshot, ClickableElement, check, DIRECT_RUNTIME_KEY, isPlainObject, z } from "@korvane/protocol";
import { pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { Wording } from "../../ground/model/wording.ts";

/** As the model is told of it. What was only opened has no elements yet, and a tab that was only chosen no address. */
const SeenPage = BrowserSnapshot.extend({
  url: z.string().optional(),
  elements: z.array(ClickableElement.omit({ x: true, y: true })).optional(),
});
export type SeenPage = z.infer<typeof SeenPage>;

const LOCATING_TOOLS = ["bm_navigate", "bm_new_tab", "bm_switch_tab", "bm_snapshot"];

/** What this turn, or whoever made the given calls, has last found in its tab in that browser. */
export function lastPage(
  browser: string,
  run: ToolRun,
  calls = pastCallsIn(run.transcript.messages),
): SeenPage | undefined {
  const found = calls.findLast(
    ({ toolName, input, ok, data }) =>
      ok && LOCATING_TOOLS.includes(toolName) && !data.isDownload && browserOf(input, run) === browser,
  );
  return found && pageIn(found.data);
}

export function pageIn(data: Record<string, unknown>): SeenPage | undefined {
  const page = check(SeenPage, data.snapshot ?? data);
  return page.ok ? page.value : undefined;
}

/** Whoever has only left out the store would else look at the standard browser, and take that for the store's. */
export function lookFirst(say: Wording, browser?: string): string {
  return say(browser === DIRECT_RUNTIME_KEY ? "browser.nameStoreOrLook" : "browser.lookFirst");
}

/** The runtime store key of the browser in which a call with these arguments acts. */
export function browserOf(args: unknown, { session, services }: ToolRun): string {
  const named = isPlainObject(args) && typeof args.storeId === "string" ? args.storeId.trim() : undefined;
  return (named && (services.stores.idOf(named) ?? named)) ?? session.storeId ?? DIRECT_RUNTIME_KEY;
}
