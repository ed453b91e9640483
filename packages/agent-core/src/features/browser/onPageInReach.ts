import { BROWSER_TOOLS, type BrowserToolName } from "@korvane/protocol";
import type { ToolScope } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import { requireOpenable } from "./browserApprovals.ts";

const READING: string[] = [
  BROWSER_TOOLS.SNAPSHOT,
  BROWSER_TOOLS.GET_TEXT,
  BROWSER_TOOLS.SCREENSHOT,
  BROWSER_TOOLS.EVALUATE,
];
const ACTING: string[] = [
  BROWSER_TOOLS.CLICK,
  BROWSER_TOOLS.CLICK_BY_COORDINATES,
  BROWSER_TOOLS.TYPE,
  BROWSER_TOOLS.EVALUATE,
];

interface PageUse {
  tool: BrowserToolName;
  args: Record<string, unknown>;
  scope: ToolScope;
  ask: AskBrowser;
}

/** A page can move on by itself, and take the agent where it may not go. What was read there is dropped. */
export async function onPageInReach<Answer>(use: PageUse, work: () => Promise<Answer>): Promise<Answer> {
  // A page that can't tell where it is, such as one that is loading, is left to the work itself.
  if (ACTING.includes(use.tool)) await requireOpenable(await placeOf(use).catch(() => undefined), use.args, use.scope);
  const answer = await work();
  if (READING.includes(use.tool)) await requireOpenable(await placeOf(use), use.args, use.scope);
  return answer;
}

/** A mere look, which doesn't make the page's downloads the session's. Fails on another website than the given one. */
export const placeOf = ({ ask }: Pick<PageUse, "ask">, seenUrl?: string) =>
  ask(BROWSER_TOOLS.EVALUATE, { expression: "location.href", isLook: true, seenUrl });
