import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS } from "@korvane/protocol";
import type { AskBrowser } from "./BrowserLine.ts";

const PAUSE_MS = 500;
const ROUNDS = 40;

/** A click is over before its download has begun. Asks again until a file has arrived that isn't among the known. */
export async function awaitedDownloads(knownPaths: string[], ask: AskBrowser, signal: AbortSignal) {
  for (let round = 0; ; round++) {
    const listed = await ask(BROWSER_TOOLS.GET_DOWNLOADS, {});
    const hasCome = listed.downloads.some(({ savePath }) => savePath && !knownPaths.includes(savePath));
    if (hasCome || round === ROUNDS) return listed;
    await pause(PAUSE_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
  }
}
