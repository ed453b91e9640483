import { closeSync, openSync, renameSync } from "node:fs";
import { basename, join, parse } from "node:path";
import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";

/** Saves what pages download under a free name. Left to choose the name, Chromium would overwrite an older file. */
export async function keepDownloads(
  browser: DevToolsSession,
  folder: string,
  warn: (message: string) => void,
): Promise<void> {
  const names = new Map<string, string>();
  browser.on("Browser.downloadWillBegin", ({ guid, suggestedFilename }) => names.set(guid, suggestedFilename));
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    const name = names.get(guid);
    if (state === "inProgress" || name === undefined) return;
    names.delete(guid);
    try {
      if (state === "completed") renameSync(join(folder, guid), claimFreePath(folder, basename(name) || "download"));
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
