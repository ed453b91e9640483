import {
  BrowserSnapshot,
  ClickableElement,
  check,
  DIRECT_RUNTIME_KEY,
  isPlainObject,
  openRecord,
  z,
} from "@korvane/protocol";
import { pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { Wording } from "../../ground/model/wording.ts";

/** As `bm_snapshot` tells the model of it. */
const SnapshotData = openRecord({
  snapshot: BrowserSnapshot.extend({ elements: z.array(ClickableElement.omit({ x: true, y: true })) }),
});
export type SeenPage = z.infer<typeof SnapshotData>["snapshot"];

/** What this turn has last seen of the tab in which it works in that browser. */
export function lastSnapshot(browser: string, run: ToolRun): SeenPage | undefined {
  for (const { toolName, input, ok, data } of pastCallsIn(run.transcript.messages).toReversed()) {
    if (!ok || !toolName.startsWith("bm_") || browserOf(input, run) !== browser) continue;
    if (toolName === "bm_new_tab" || toolName === "bm_switch_tab") return undefined;
    if (toolName !== "bm_snapshot") continue;
    return snapshotIn(data);
  }
  return undefined;
}

const LOCATING_TOOLS = ["bm_navigate", "bm_new_tab", "bm_switch_tab", "bm_snapshot"];

/** Where this turn, or whoever made the given calls, has last found its tab in that browser, be it seen or only opened. */
export function lastAddress(
  browser: string,
  run: ToolRun,
  calls = pastCallsIn(run.transcript.messages),
): string | undefined {
  const { data } =
    calls.findLast(
      ({ toolName, input, ok, data }) =>
        ok && LOCATING_TOOLS.includes(toolName) && !data.isDownload && browserOf(input, run) === browser,
    ) ?? {};
  return snapshotIn(data)?.url ?? (typeof data?.url === "string" ? data.url : undefined);
}

export function snapshotIn(data: unknown): SeenPage | undefined {
  const seen = check(SnapshotData, data);
  return seen.ok ? seen.value.snapshot : undefined;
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
