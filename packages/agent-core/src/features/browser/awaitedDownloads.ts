import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS, DownloadEntry, z } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { AskBrowser } from "./BrowserLine.ts";

const PAUSE_MS = 500;
const ROUNDS = 40;
const DownloadList = z.array(DownloadEntry).catch([]);

/**
 * A click is over before its download has begun. Asks again until a file has arrived since the session was `told` of them.
 * The next day's report may have the same address and, where somebody has moved the first one away, the same path.
 */
export async function awaitedDownloads(told: unknown, ask: AskBrowser, signal: AbortSignal) {
  const known = DownloadList.parse(told);
  for (let round = 0; ; round++) {
    const listed = await ask(BROWSER_TOOLS.GET_DOWNLOADS, {});
    const files = filesIn(listed.downloads);
    const hasNew = files.length > 0 && !isEqual(files, filesIn(known));
    if (hasNew || round === ROUNDS) return { ...listed, hasNew };
    await pause(PAUSE_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
  }
}

const filesIn = (downloads: DownloadEntry[]) => downloads.filter(({ savePath }) => savePath);
