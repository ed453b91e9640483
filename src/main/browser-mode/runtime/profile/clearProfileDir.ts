import type { Dirent } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { isMissingFileError } from "@korvane/files";

/** What the person has made their own. Cookies, site storage, caches and saved logins aren't among them. */
const KEPT_PROFILE_FILES = [
  ".korvane-password-prompt-initialized",
  ".korvane-direct-password-prompt-defaulted",
  "Local State",
  "Default/Bookmarks",
  "Default/Bookmarks.bak",
  "Default/Favicons",
  "Default/Favicons-journal",
  "Default/History",
  "Default/History-journal",
  "Default/Top Sites",
  "Default/Top Sites-journal",
  "Default/Visited Links",
  "Default/Preferences",
  "Default/Secure Preferences",
];

/** Removes all else around the kept files, which are never touched: a clear that breaks off can't lose them. */
export async function clearProfileDir(profileDir: string): Promise<void> {
  await clearFolder(profileDir, "");
}

/** A missing folder is an empty one. */
export function listFolder(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch((error) => {
    if (isMissingFileError(error)) return [];
    throw error;
  });
}

/** Tells whether anything in it was kept; if not, the folder is gone too. */
async function clearFolder(folder: string, prefix: string): Promise<boolean> {
  let hasKeptFiles = false;
  for (const entry of await listFolder(folder)) {
    const [path, name] = [join(folder, entry.name), prefix + entry.name];
    const mayHoldKeptFiles = entry.isDirectory() && KEPT_PROFILE_FILES.some((kept) => kept.startsWith(`${name}/`));
    if (entry.isFile() && KEPT_PROFILE_FILES.includes(name)) hasKeptFiles = true;
    else if (!mayHoldKeptFiles) await remove(path);
    else if (await clearFolder(path, `${name}/`)) hasKeptFiles = true;
  }
  if (!hasKeptFiles) await remove(folder);
  return hasKeptFiles;
}

function remove(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2, retryDelay: 100 });
}
