import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Shell } from "@korvane/shell";

/** Shows the item selected in the file manager. On macOS the system's own command also brings that to the front. */
export async function revealInFolder({ platform, desktop }: Pick<Shell, "platform" | "desktop">, path: string) {
  if (platform !== "darwin") return desktop.showItemInFolder(path);
  await promisify(execFile)("/usr/bin/open", ["-R", path]).catch(() => desktop.showItemInFolder(path));
}
