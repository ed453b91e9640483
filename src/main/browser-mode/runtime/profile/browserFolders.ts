import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface DownloadOwner {
  companyName?: string;
  companyId: string;
  storeName?: string;
  storeId: string;
}

export interface ApplicationFolders {
  isPackaged: boolean;
  appDir: string;
  resourcesPath: string;
}

/** In a store's download folder. It holds the store's id. */
export const DOWNLOAD_OWNER_FILE = ".korvane-store";

/** Nothing else reaches a profile's path, so it can't lead into another's. */
export function isProfileId(id: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(id) && id !== "browser-workspace";
}

export function resolveStoreProfileDir(userDataDir: string, ids: { companyId: string; storeId: string }): string {
  return join(resolveCompanyProfilesDir(userDataDir, ids.companyId), checkedProfileId(ids.storeId));
}

export function resolveCompanyProfilesDir(userDataDir: string, companyId: string): string {
  return join(resolveProfilesDir(userDataDir), checkedProfileId(companyId));
}

export function resolveProfilesDir(userDataDir: string): string {
  return join(userDataDir, "browser-mode", "profiles");
}

export function resolveManagedPluginsDir(userDataDir: string): string {
  return join(userDataDir, "browser-mode", "managed-plugins");
}

export function resolveUndeliveredCookiesDir(userDataDir: string): string {
  return join(userDataDir, "browser-mode", "undelivered-cookies");
}

export function resolveDirectProfileDir(userDataDir: string): string {
  return join(userDataDir, "browser-mode", "direct-profile");
}

/** Named for people, who look for their files there. Creates nothing. */
export function resolveDownloadDir(userDataDir: string, owner: DownloadOwner): string {
  const companyFolder = sanitizePathSegment(owner.companyName, owner.companyId);
  const storeFolder = sanitizePathSegment(owner.storeName, owner.storeId);
  return join(userDataDir, "browser-mode", "downloads", companyFolder, storeFolder);
}

/**
 * The store's alone. Of two that the same folder is named for, the one that comes second gets another, which also bears
 * its id.
 */
export function claimDownloadDir(userDataDir: string, owner: DownloadOwner): string {
  const named = resolveDownloadDir(userDataDir, owner);
  const withId = `${named} (${owner.storeId})`;
  const mark = join(named, DOWNLOAD_OWNER_FILE);
  if (existsSync(withId)) return withId;
  try {
    const holder = existsSync(mark) && readFileSync(mark, "utf8");
    if (holder) return holder === owner.storeId ? named : withId;
    mkdirSync(named, { recursive: true });
    writeFileSync(mark, owner.storeId);
  } catch {
    // A full disk or a file that is locked mustn't keep the store from opening.
  }
  return named;
}

/** The folder of our browser extension. A development build prefers the extension's own fresh build. */
export function resolveBrowserExtensionDir({ isPackaged, appDir, resourcesPath }: ApplicationFolders): string {
  const built = join(appDir, "packages", "browser-mode-extension", ".output", "chrome-mv3");
  return !isPackaged && hasExtensionManifest(built) ? built : join(resourcesPath, "chrome-mv3");
}

export function hasExtensionManifest(extensionDir: string): boolean {
  return existsSync(join(extensionDir, "manifest.json"));
}

/** The id is cleaned like the name, since a page or the agent may have sent it. */
function sanitizePathSegment(name: string | undefined, fallbackId: string): string {
  const clean = (text: string) =>
    text
      .trim()
      .replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")
      .replace(/[.\s]+$/, "");
  return clean(name ?? "") || clean(fallbackId) || "_";
}

function checkedProfileId(id: string): string {
  if (isProfileId(id)) return id;
  throw Object.assign(new Error("Authenticated company identity required"), { code: "INVALID_PROFILE_ID" });
}
