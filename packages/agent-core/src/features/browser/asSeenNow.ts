import { BROWSER_TOOLS, checked, openRecord, z } from "@korvane/protocol";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import { touchOn } from "./browserApprovals.ts";
import { browserOf, lastSnapshot } from "./lastSnapshot.ts";

const SeenThing = openRecord({ name: z.string(), beside: z.string(), changing: z.string().optional() });

/**
 * The user is asked about what a click or a text would reach by then, in the words that stand there. Where these change all
 * the time, they are asked about this one alone, whatever else they have allowed.
 */
export async function asSeenNow(
  operation: Operation | undefined,
  name: string,
  args: Record<string, unknown>,
  { run }: ToolScope,
  ask: AskBrowser,
): Promise<Operation | undefined> {
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  if (!page) return operation;
  const { storeId, submit, ...target } = args;
  const look = { ...target, seenUrl: page.url, isPress: name !== "bm_type" || submit === true };
  const seen = checked(SeenThing, await ask(BROWSER_TOOLS.SNAPSHOT, look));
  const shown = touchOn(browser, page, args, run, seen);
  if (seen.changing !== undefined) return { ...shown, isAllowed: false };
  return operation && { ...operation, ...shown };
}
