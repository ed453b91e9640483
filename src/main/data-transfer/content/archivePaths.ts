import { uniq } from "es-toolkit";
import { DOWNLOAD_OWNER_FILE, isProfileId } from "../../browser-mode/runtime/profile/browserFolders.ts";

/** Not a file of the profile: what the page keeps in its local storage. */
export const PREFERENCES_PATH = "renderer/preferences.json";
export const AGENT_CONFIG_PATH = "agent/global/korvane.json";
/** Stands for a folder that is itself a link. */
export const ROOT_LINK_NAME = ".quorell-root-link";

/** What another computer can use of a browser's profile. Its logins and cookies are tied to this one. */
export const PORTABLE_BROWSER_PROFILE_FILES: readonly string[] = [
  "Local State",
  "Default/Preferences",
  "Default/Secure Preferences",
  "Default/Visited Links",
  "Default/Bookmarks",
  "Default/Bookmarks.bak",
  ...["Favicons", "History", "Top Sites"].flatMap((database) =>
    ["", "-journal", "-shm", "-wal"].map((suffix) => `Default/${database}${suffix}`),
  ),
];

/** The place in the user-data folder, name by name. The names come from the backup: map them before use. */
export function mapArchivePathToProfilePath(path: string): string[] | undefined {
  const [area, kind = "", ...rest] = path.split("/");
  const [first = "", second = ""] = rest;
  switch (area) {
    case "desktop":
      if (rest.length > 0) return undefined;
      if (isMainDatabaseEntry(path)) return ["korvane.db"];
      return kind === "app-context.json" ? [kind] : undefined;
    case "agent":
      if (kind === "global" && rest.length >= 1) return ["korvane", ...rest];
      if (kind === "accounts" && rest.length >= 2) return ["korvane", "accounts", ...rest];
      if (kind !== "tenants" || rest.length < 3) return undefined;
      return ["korvane", "accounts", first, "companies", second, ...rest.slice(2)];
    case "browser":
      if (kind !== "profiles" || rest.length < 2) return undefined;
      return ["browser-mode", ...(first === "direct-profile" ? [] : ["profiles"]), ...rest];
    case "downloads":
      return kind ? ["browser-mode", "downloads", kind, ...rest] : undefined;
    default:
      return undefined;
  }
}

/** Whose a file in the user-data folder is, and its path in that company's home. Undefined for one of no company. */
export function companyFileAt([home, accounts, accountId = "", companies, companyId = "", ...rest]: string[]) {
  const isOfCompany = home === "korvane" && accounts === "accounts" && companies === "companies" && rest.length > 0;
  return isOfCompany ? { context: { accountId, companyId }, path: rest.join("/") } : undefined;
}

/** The name in a backup of a file in the agent's home; undefined for what stays on this computer. */
export function agentArchivePath(relativePath: string): string | undefined {
  const segments = relativePath.split("/");
  const [first = "", account, third, company] = segments;
  if (isKeptOnThisComputer(first)) return undefined;
  if (first !== "accounts") return isAccounts(first) ? undefined : `agent/global/${relativePath}`;
  if (third === "companies" && segments.length >= 5) {
    return segments[4] === "logs" ? undefined : ["agent/tenants", account, company, ...segments.slice(4)].join("/");
  }
  // A file between the accounts, as file managers leave them, has no place in a backup.
  return segments.length >= 3 ? `agent/${relativePath}` : undefined;
}

// Some systems take "Dev" and "dev" for one folder.
const isKeptOnThisComputer = (name: string) => ["", "logs", "dev"].includes(name.toLowerCase());
const isAccounts = (name: string) => name.toLowerCase() === "accounts";

export function isSupportedBackupPath(path: string): boolean {
  if (path === PREFERENCES_PATH) return true;
  const [area, kind, first = "", , fifth] = path.split("/");
  if (area === "browser") return browserProfileKeyOf(path) !== undefined;
  if (area === "agent" && kind === "global" && (isKeptOnThisComputer(first) || isAccounts(first))) return false;
  if (area === "agent" && kind === "accounts" && first === "") return false;
  if (area === "agent" && kind === "tenants" && fifth === "logs") return false;
  return mapArchivePathToProfilePath(path) !== undefined;
}

/** A link may also stand for a whole browser profile. */
export function isSupportedLinkPath(path: string): boolean {
  const [area, kind, , name, ...rest] = path.split("/");
  const isProfileLink = area === "browser" && kind === "profiles" && name === ROOT_LINK_NAME && rest.length === 0;
  return isProfileLink || isSupportedBackupPath(path);
}

/** Tells browser profiles apart. Undefined for anything but a portable file of one. */
export function browserProfileKeyOf(path: string): string | undefined {
  const [area, kind, first = "", ...rest] = path.split("/");
  if (area !== "browser" || kind !== "profiles" || first === "") return undefined;
  if (PORTABLE_BROWSER_PROFILE_FILES.includes(rest.join("/"))) return first;
  const [store = "", ...inStore] = rest;
  const isStoreFile = PORTABLE_BROWSER_PROFILE_FILES.includes(inStore.join("/"));
  return isStoreFile && isProfileId(first) && isProfileId(store) ? `${first}/${store}` : undefined;
}

/** They can lead all that a browser asks for through another computer. An import leaves them out, whoever they are from. */
export const isBrowserSettings = (path: string) =>
  browserProfileKeyOf(path) !== undefined && /\/(Local State|(Secure )?Preferences)$/.test(path);

/** The earlier product gave the database its own name. */
export function isMainDatabaseEntry(path: string): boolean {
  return path === "desktop/korvane.db" || path === "desktop/quorell.db";
}

export function isSqliteArchivePath(path: string): boolean {
  return isMainDatabaseEntry(path) || path.endsWith(".sqlite") || path.endsWith("/memory.db");
}

/** Whose files they are. */
export const accountIdsIn = (paths: string[]) =>
  uniq(paths.flatMap((path) => /^agent\/(?:accounts|tenants)\/([^/]+)\//.exec(path)?.[1] ?? []));

/** What the user is told of a backup's content. */
export function countContents(paths: string[]) {
  const companies = new Set<string>();
  const browserProfiles = new Set<string>();
  let downloadFileCount = 0;
  for (const path of paths) {
    const [area, kind, account = "", company = "", ...rest] = path.split("/");
    if (area === "downloads" && !path.endsWith(`/${DOWNLOAD_OWNER_FILE}`)) downloadFileCount++;
    if (area === "browser") browserProfiles.add(browserProfileKeyOf(path) ?? "");
    if (area === "agent" && kind === "tenants" && rest.length > 0) companies.add(`${account}/${company}`);
  }
  browserProfiles.delete("");
  return {
    accountCount: accountIdsIn(paths).length,
    companyCount: companies.size,
    browserProfileCount: browserProfiles.size,
    downloadFileCount,
  };
}
