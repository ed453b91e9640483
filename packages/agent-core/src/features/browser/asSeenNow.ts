import { BROWSER_TOOLS, checked } from "@korvane/protocol";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import { hasAllowedChanges, touchOn } from "./browserApprovals.ts";
import { browserOf, lastSnapshot, SeenThing } from "./lastSnapshot.ts";

/**
 * The user is asked about what a click or a text would reach by then, in the words that stand there. Where that may be
 * something else again, only a yes counts that was given to a card which said so.
 */
export async function asSeenNow(
  operation: Operation | undefined,
  name: string,
  args: Record<string, unknown>,
  scope: ToolScope,
  ask: AskBrowser,
): Promise<Operation | undefined> {
  const { run } = scope;
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  if (!page) return operation;
  const { storeId, submit, ...target } = args;
  const look = { ...target, seenUrl: page.url, isPress: name !== "bm_type" || submit === true };
  const seen = checked(SeenThing, await ask(BROWSER_TOOLS.SNAPSHOT, look));
  const shown = touchOn(browser, page, args, run, seen);
  if (seen.changing !== undefined && !hasAllowedChanges(args, scope)) return { ...shown, isAllowed: false };
  return operation && { ...operation, ...shown };
}
