import { BROWSER_TOOLS, type BrowserToolName } from "@korvane/protocol";
import type { AskBrowser } from "./BrowserLine.ts";
import type { Deed } from "./browserApprovals.ts";

const READING: string[] = [
  BROWSER_TOOLS.SNAPSHOT,
  BROWSER_TOOLS.GET_TEXT,
  BROWSER_TOOLS.SCREENSHOT,
  BROWSER_TOOLS.EVALUATE,
];

/** A page can move on by itself, and take the agent where it may not go. What was read there is dropped. */
export async function onPageInReach<Answer>(
  tool: BrowserToolName,
  deed: Deed | undefined,
  ask: AskBrowser,
  requireInReach: (url: unknown) => Promise<void>,
  work: () => Promise<Answer>,
): Promise<Answer> {
  // A page that can't tell where it is, such as one that is loading, is left to the work itself.
  if (deed) await requireInReach(await placeOf(ask).catch(() => undefined));
  const answer = await work();
  if (READING.includes(tool)) await requireInReach(await placeOf(ask));
  return answer;
}

/** A mere look, which doesn't make the page's downloads the session's. */
export const placeOf = (ask: AskBrowser) => ask(BROWSER_TOOLS.EVALUATE, { expression: "location.href", isLook: true });
