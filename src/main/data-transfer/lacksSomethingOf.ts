/*
 * Compares a replaced profile with the imported one, by names alone. Companies come first, read
 * from the old profile's account folders and looked up among the contexts of the backup; only if
 * none is lacking are the download folders walked side by side. Folders that don't exist count as
 * empty, so an old profile without companies or downloads lacks nothing.
 */
import type { Dirent } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { isMissingFileError, systemErrorCode } from "@korvane/files";
import { type AppContext, isSameContext } from "@korvane/protocol";
import type { ManagedRoot } from "./transferJournal.ts";

const DOWNLOADS: ManagedRoot = "browser-mode/downloads";

interface ImportedProfile {
  userDataDir: string;
  /** Whose data came with the backup. */
  contexts: AppContext[];
  /** Who works in it now. */
  context: AppContext;
}

/** Whether an imported profile lacks a company or a download of the one that it has replaced. */
export async function lacksSomethingOf(
  replacedDir: string,
  { userDataDir, contexts, context }: ImportedProfile,
): Promise<boolean> {
  const earlier = await contextsIn(replacedDir);
  const isInBackup = (wanted: AppContext) => contexts.some((held) => isSameContext(held, wanted));
  // The company in use must be in the backup too, unless the old profile had none. With A in the
  // backup, and A and B in the old profile, the answer is true without a look at the downloads.
  if (earlier.length > 0 && ![context, ...earlier].every(isInBackup)) return true;
  return lacksFiles(join(userDataDir, DOWNLOADS), join(replacedDir, DOWNLOADS));
}

async function contextsIn(profileDir: string): Promise<AppContext[]> {
  const accounts = join(profileDir, "korvane/accounts");
  const companiesOf = async (accountId: string) =>
    (await foldersIn(join(accounts, accountId, "companies"))).map((companyId) => ({ accountId, companyId }));
  return (await Promise.all((await foldersIn(accounts)).map(companiesOf))).flat();
}

async function foldersIn(folder: string): Promise<string[]> {
  // They may be links to another disk.
  return (await entriesIn(folder)).filter((entry) => !entry.isFile()).map(({ name }) => name);
}

async function lacksFiles(folder: string, other: string): Promise<boolean> {
  for (const entry of await entriesIn(other)) {
    const path = join(folder, entry.name);
    // Only files count: an empty folder that is absent here isn't a loss. Sizes and contents
    // aren't compared.
    const isLacking = entry.isDirectory() ? lacksFiles(path, join(other, entry.name)) : isMissing(path);
    if (await isLacking) return true;
  }
  return false;
}

/**
 * ENOTDIR means that a file lies where a parent folder should be, so the path can't exist. Any
 * other failure counts as present.
 */
async function isMissing(path: string): Promise<boolean> {
  return lstat(path).then(
    () => false,
    (error) => isMissingFileError(error) || systemErrorCode(error) === "ENOTDIR",
  );
}

async function entriesIn(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    // Other errors go up to the caller, since an unreadable folder must not pass for an empty one.
    if (["ENOENT", "ENOTDIR"].includes(systemErrorCode(error) ?? "")) return [];
    throw error;
  }
}
