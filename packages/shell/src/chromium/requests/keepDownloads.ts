import { closeSync, openSync, renameSync, rmSync } from "node:fs";
import { basename, join, parse } from "node:path";
import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";
import type { FramePresses } from "../window/FramePresses.ts";

/**
 * Saves what pages download under a free name. Left to choose the name, Chromium would overwrite an older file. What an
 * embedded page saves before anybody has pressed anything in it is dropped.
 */
export async function keepDownloads(
  browser: DevToolsSession,
  folder: string,
  { presses, warn }: { presses: FramePresses; warn(message: string): void },
): Promise<void> {
  const begun = new Map<string, { name: string; isWanted: boolean }>();
  browser.on("Browser.downloadWillBegin", ({ frameId, guid, suggestedFilename: name }) => {
    const isWanted = presses.hasAnyIn(frameId);
    begun.set(guid, { name, isWanted });
    if (!isWanted) browser.post("Browser.cancelDownload", { guid });
  });
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    const download = begun.get(guid);
    if (state === "inProgress" || !download) return;
    begun.delete(guid);
    const { name, isWanted } = download;
    try {
      if (!isWanted) {
        rmSync(join(folder, guid), { force: true });
        warn(`Dropped ${name}, which an embedded page wanted to save unasked`);
      } else if (state === "completed") {
        renameSync(join(folder, guid), claimFreePath(folder, basename(name) || "download"));
      }
    } catch (error) {
      warn(`A download stays in ${folder} under the name ${guid}: ${String(error)}`);
    }
  });
  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });
}

/** Creates "name.ext", or else "name (1).ext" and so on. */
function claimFreePath(folder: string, fileName: string): string {
  const { name, ext } = parse(fileName);
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy === 0 ? fileName : `${name} (${copy})${ext}`);
    try {
      closeSync(openSync(path, "wx"));
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
