import { type Dirent, lstatSync, readdirSync, readlinkSync, statSync } from "node:fs";
import { join } from "node:path";
import { systemErrorCode } from "@korvane/files";
import { sumBy } from "es-toolkit/math";
import type { ExportEstimate } from "#shared/dataTransfer/backupExport.ts";
import { isProfileId, resolveDirectProfileDir } from "../../browser-mode/runtime/profile/browserFolders.ts";
import type { SkippedSymlink } from "../archive/backupManifest.ts";
import { agentArchivePath, countContents, PORTABLE_BROWSER_PROFILE_FILES, ROOT_LINK_NAME } from "./archivePaths.ts";

export interface ExportFile {
  sourcePath: string;
  /** Its name in the backup. */
  path: string;
  sizeBytes: number;
  mode: number;
}

/**
 * Links can't be taken to another computer: the backup only tells of them. Those that stand for a folder of the profile
 * itself are followed, since people move large ones to another disk.
 */
export interface ExportScan {
  files: ExportFile[];
  skippedSymlinks: SkippedSymlink[];
}

/** What stands for a character that the file system's names can't have here. */
const REPLACEMENT_CHARACTER = "\ufffd";

/** In the agent's home: where its accounts and companies are. */
const AGENT_FOLDERS = /^accounts(\/[^/]+(\/companies(\/[^/]+)?)?)?$/;

/** What a backup takes of a profile. Looks in blocking calls, so it belongs into a worker. */
export function collectExportFiles(
  userDataDir: string,
  { includeDownloads }: { includeDownloads: boolean },
): ExportScan {
  const scan: ExportScan = { files: [], skippedSymlinks: [] };
  for (const name of ["korvane.db", "app-context.json"]) {
    addFound(join(userDataDir, name), `desktop/${name}`, scan);
  }
  scanDirectoryTree(join(userDataDir, "korvane"), agentArchivePath, scan, AGENT_FOLDERS);
  scanBrowserProfile(resolveDirectProfileDir(userDataDir), "browser/profiles/direct-profile", scan);
  scanStoreProfiles(join(userDataDir, "browser-mode/profiles"), scan);
  if (includeDownloads) {
    scanDirectoryTree(join(userDataDir, "browser-mode/downloads"), (path) => `downloads/${path}`, scan);
  }
  return scan;
}

export function summarizeExportEstimate({ files }: ExportScan): ExportEstimate {
  return {
    totalBytes: sumBy(files, ({ sizeBytes }) => sizeBytes),
    fileCount: files.length,
    ...countContents(files.map(({ path }) => path)),
  };
}

function scanDirectoryTree(
  root: string,
  archivePathOf: (path: string) => string | undefined,
  scan: ExportScan,
  ownFolders?: RegExp,
): void {
  if (leadsToFolder(root)) scanFolder(root, "");
  else if (lookAt(root)?.isSymbolicLink()) addFound(root, archivePathOf(ROOT_LINK_NAME), scan);

  function scanFolder(folder: string, path: string): void {
    for (const entry of entriesOf(folder)) {
      const sourcePath = join(folder, entry.name);
      const archivePath = archivePathOf(path + entry.name);
      const isOwnLink = entry.isSymbolicLink() && ownFolders?.test(path + entry.name);
      if (!entry.isDirectory() && !(isOwnLink && leadsToFolder(sourcePath))) {
        // The backup has no name for some of these folders alone.
        if (isOwnLink && archivePath === undefined) addIfLink(sourcePath, "agent/global", scan);
        else addFound(sourcePath, archivePath, scan);
        continue;
      }
      try {
        scanFolder(sourcePath, `${path}${entry.name}/`);
      } catch (error) {
        // A program that the agent ran as somebody else may have closed it to us. That mustn't cost the whole backup.
        const isDenied = ["EACCES", "EPERM"].includes(systemErrorCode(error) ?? "");
        if (archivePath === undefined || !isDenied) throw error;
        addUnreadable(sourcePath, archivePath, scan);
      }
    }
  }
}

/** Looks up the few files that are wanted: a browser's cache has thousands of others. */
function scanBrowserProfile(folder: string, prefix: string, scan: ExportScan): void {
  if (!leadsToFolder(folder)) {
    addIfLink(folder, prefix, scan);
    return;
  }
  const hasDefault = lookAt(join(folder, "Default"))?.isDirectory();
  for (const name of PORTABLE_BROWSER_PROFILE_FILES) {
    if (name.startsWith("Default/") && !hasDefault) continue;
    addFound(join(folder, name), `${prefix}/${name}`, scan);
  }
}

/** A folder here is a company's, with its stores inside, or a single profile of an earlier version. */
function scanStoreProfiles(folder: string, scan: ExportScan): void {
  if (!leadsToFolder(folder)) addIfLink(folder, "browser/profiles", scan);
  for (const company of entriesOf(folder)) {
    const companyFolder = join(folder, company.name);
    const prefix = `browser/profiles/${company.name}`;
    if (!leadsToFolder(companyFolder)) {
      if (company.isSymbolicLink()) addFound(companyFolder, `${prefix}/${ROOT_LINK_NAME}`, scan);
      continue;
    }
    scanBrowserProfile(companyFolder, prefix, scan);
    if (!isProfileId(company.name)) continue;
    for (const store of entriesOf(companyFolder)) {
      // In a profile of an earlier version, a browser's locks are links that lead nowhere.
      if (isProfileId(store.name) && !store.name.startsWith("Singleton")) {
        scanBrowserProfile(join(companyFolder, store.name), `${prefix}/${store.name}`, scan);
      }
    }
  }
}

/** Takes a file or a link. Sockets and the like are no data. */
function addFound(sourcePath: string, path: string | undefined, scan: ExportScan): void {
  if (path === undefined) return;
  const found = lookAt(sourcePath);
  if (found?.isSymbolicLink()) {
    scan.skippedSymlinks.push({ path, target: readlinkSync(sourcePath) });
  } else if (found?.isFile()) {
    scan.files.push({ sourcePath, path, sizeBytes: found.size, mode: found.mode & 0o777 });
  } else if (!found && sourcePath.includes(REPLACEMENT_CHARACTER)) {
    // It is there, under a name that isn't Unicode.
    addUnreadable(sourcePath, path, scan);
  }
}

/** A folder of the profile whose disk isn't there counts as a file that can't be read. */
function addIfLink(folder: string, path: string, scan: ExportScan): void {
  if (!lookAt(folder)?.isSymbolicLink()) return;
  // Below the link there is nothing to copy, whatever it leads to.
  addUnreadable(join(folder, ROOT_LINK_NAME), `${path}/${ROOT_LINK_NAME}`, scan);
}

/** Its copy will fail, and so be counted as left out. */
function addUnreadable(sourcePath: string, path: string, scan: ExportScan): void {
  scan.files.push({ sourcePath, path, sizeBytes: 0, mode: 0 });
}

/** Undefined for what has vanished meanwhile. */
function lookAt(path: string) {
  return lstatSync(path, { throwIfNoEntry: false });
}

/** Also through a link. One that leads nowhere, or in a circle, doesn't. */
function leadsToFolder(path: string): boolean {
  const found = lookAt(path);
  if (!found?.isSymbolicLink()) return found?.isDirectory() ?? false;
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(systemErrorCode(error) ?? "")) return [];
    throw error;
  }
}
