import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { isAbsolute, join } from "node:path";
import type { AppPaths } from "./BaseApp.ts";

/** Socket paths end at 107 bytes; this leaves room for our folder and a file in it. */
const LONGEST_RUNTIME_ROOT = 70;

export function systemPaths(env: NodeJS.ProcessEnv, appPath: string, appName: string): AppPaths {
  const home = env.HOME || homedir();
  const appData = absolute(env.XDG_CONFIG_HOME) ?? join(home, ".config");
  const listPath = join(appData, "user-dirs.dirs");
  const list = existsSync(listPath) ? readFileSync(listPath, "utf8") : "";
  return {
    home,
    appData,
    userData: join(appData, appName),
    downloads: userFolder(list, "DOWNLOAD", home) ?? join(home, "Downloads"),
    documents: userFolder(list, "DOCUMENTS", home) ?? join(home, "Documents"),
    temp: tmpdir(),
    app: appPath,
    resources: join(appPath, "resources"),
    exe: process.execPath,
  };
}

export function desktopEntriesFolder(env: NodeJS.ProcessEnv, home: string): string {
  return join(absolute(env.XDG_DATA_HOME) ?? join(home, ".local", "share"), "applications");
}

/** Makes a folder that only this user can enter, for files that end with the process. */
export function makeRuntimeFolder(env: NodeJS.ProcessEnv): string {
  for (const root of [absolute(env.XDG_RUNTIME_DIR), tmpdir()]) {
    if (!root || Buffer.byteLength(root) > LONGEST_RUNTIME_ROOT) continue;
    try {
      return mkdtempSync(join(root, "shell-"));
    } catch {
      // After `su`, the variable often still names the other user's folder.
    }
  }
  return mkdtempSync("/tmp/shell-");
}

/** Desktops translate these folders' names and list them in lines such as XDG_DOWNLOAD_DIR="$HOME/下载". */
function userFolder(list: string, kind: string, home: string): string | undefined {
  const [, value] = new RegExp(`^XDG_${kind}_DIR="(.*)"`, "m").exec(list) ?? [];
  return absolute(value?.replace(/\\(.)/g, "$1").replace(/^\$HOME/, () => home));
}

function absolute(path: string | undefined): string | undefined {
  return path && isAbsolute(path) ? path : undefined;
}
