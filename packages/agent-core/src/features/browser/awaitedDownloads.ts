import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS, type DownloadEntry } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { AskBrowser } from "./BrowserLine.ts";

const PAUSE_MS = 500;
const ROUNDS = 40;

/**
 * A click is over before its download has begun. Asks again until a file has arrived that isn't among the `known`.
 * The next day's report may have the same address and, where somebody has moved the first one away, the same path.
 */
export async function awaitedDownloads(known: DownloadEntry[], ask: AskBrowser, signal: AbortSignal) {
  for (let round = 0; ; round++) {
    const listed = await ask(BROWSER_TOOLS.GET_DOWNLOADS, {});
    const files = filesIn(listed.downloads);
    const hasNew = files.length > 0 && !isEqual(files, filesIn(known));
    if (hasNew || round === ROUNDS) return { ...listed, hasNew };
    await pause(PAUSE_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
  }
}

const filesIn = (downloads: DownloadEntry[]) => downloads.filter(({ savePath }) => savePath);
