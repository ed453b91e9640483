import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS, type BrowserResult } from "@korvane/protocol";
import type { AskBrowser } from "./BrowserLine.ts";

const PAUSE_MS = 500;
const ROUNDS = 40;

/** A click is over before its download has begun. Asks again until a file has arrived that isn't among the known. */
export async function awaitedDownloads(
  listed: BrowserResult<"browser_get_downloads">,
  knownPaths: string[],
  ask: AskBrowser,
  signal: AbortSignal,
) {
  let latest = listed;
  for (let round = 0; round < ROUNDS; round++) {
    if (latest.downloads.some(({ savePath }) => savePath && !knownPaths.includes(savePath))) break;
    await pause(PAUSE_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
    latest = await ask(BROWSER_TOOLS.GET_DOWNLOADS, {});
  }
  return latest;
}
