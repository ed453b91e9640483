/*
 * Checks the export scan, the naming rules for archive paths, the mapping of names to each system
 * and the parsing of page settings. Most tests build a throwaway profile on the real file system,
 * scan it and compare the names found with a table that gives the expected archive name for each
 * place. The scan and the import's path rules are tested against each other, so that what one
 * produces the other accepts. The remaining tests feed names or settings straight to the mapper or
 * the parser.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { takeSnapshot } from "../export/takeSnapshot.ts";
import { isSupportedBackupPath, isSupportedLinkPath, mapArchivePathToProfilePath } from "./archivePaths.ts";
import { collectExportFiles, summarizeExportEstimate } from "./collectExportFiles.ts";
import { PortableNameMapper } from "./PortableNameMapper.ts";
import { parseRendererPreferences } from "./parseRendererPreferences.ts";

let profile: string;
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), "profile-"));
});
afterEach(() => rmSync(profile, { recursive: true }));

/**
 * The default content is five bytes long, and the estimate's expected total counts on that.
 */
function put(path: string, content = "12345") {
  mkdirSync(dirname(join(profile, path)), { recursive: true });
  writeFileSync(join(profile, path), content);
}

function link(path: string, target: string) {
  mkdirSync(dirname(join(profile, path)), { recursive: true });
  symlinkSync(target, join(profile, path));
}

/** By place in the profile: the name in the backup, or null for what stays on this computer. */
const PLACES: Record<string, string | null> = {
  "korvane.db": "desktop/korvane.db",
  "korvane.db-wal": null,
  "app-context.json": "desktop/app-context.json",
  "auth-session.json": null,
  "korvane/korvane.json": "agent/global/korvane.json",
  "korvane/logs/korvane.log": null,
  "korvane/dev/secret.key": null,
  "korvane/accounts/.DS_Store": null,
  "korvane/accounts/a1/plugins/lark/profile.json": "agent/accounts/a1/plugins/lark/profile.json",
  "korvane/accounts/a1/companies/c1/store.sqlite": "agent/tenants/a1/c1/store.sqlite",
  "korvane/accounts/a1/companies/c1/sessions/s/logs/x": "agent/tenants/a1/c1/sessions/s/logs/x",
  "korvane/accounts/a1/companies/c1/logs/x.log": null,
  "korvane/accounts/a2/companies/c1/store.sqlite": "agent/tenants/a2/c1/store.sqlite",
  "browser-mode/direct-profile/Default/History-wal": "browser/profiles/direct-profile/Default/History-wal",
  "browser-mode/profiles/c1/s1/Local State": "browser/profiles/c1/s1/Local State",
  "browser-mode/profiles/c1/s1/Default/Bookmarks": "browser/profiles/c1/s1/Default/Bookmarks",
  "browser-mode/profiles/c1/s1/Default/Cookies": null,
  "browser-mode/profiles/c1/s1/Default/Login Data": null,
  "browser-mode/profiles/c1/browser-workspace/Local State": null,
  "browser-mode/profiles/old/Default/Top Sites": "browser/profiles/old/Default/Top Sites",
  "browser-mode/downloads/Acme/report.csv": "downloads/Acme/report.csv",
  "browser-mode/downloads/Acme/US/.korvane-store": "downloads/Acme/US/.korvane-store",
};

test("a backup takes what another computer can use, and knows where it was", () => {
  for (const place of Object.keys(PLACES)) put(place);
  // Only the first and third of these links are to be reported. The logs stay on this computer, so
  // a link in their place has no archive name. A linked Default is not a real folder, so the scan
  // passes over the files below it.
  link("korvane/accounts/a1/companies/c1/workspace/data", "/mnt/data");
  link("korvane/accounts/a2/companies/c1/logs", "/var/log");
  link("browser-mode/profiles/moved", "/mnt/profile");
  link("browser-mode/profiles/c1/linked/Default", "/etc");

  const scan = collectExportFiles(profile, { includeDownloads: true });
  // Maps each archive name back to its place, so the comparison covers both directions: a file
  // that export and import place differently fails here.
  const found = Object.fromEntries(scan.files.map(({ path }) => [mapArchivePathToProfilePath(path)?.join("/"), path]));
  expect(found).toEqual(Object.fromEntries(Object.entries(PLACES).filter(([, path]) => path !== null)));
  expect(scan.files.every(({ path }) => isSupportedBackupPath(path))).toBe(true);
  expect(scan.skippedSymlinks.toSorted((a, b) => (a.path < b.path ? -1 : 1))).toEqual([
    { path: "agent/tenants/a1/c1/workspace/data", target: "/mnt/data" },
    { path: "browser/profiles/moved/.quorell-root-link", target: "/mnt/profile" },
  ]);
  expect(scan.skippedSymlinks.every(({ path }) => isSupportedLinkPath(path))).toBe(true);
  // The table has 13 places with an archive name. Company c1 counts twice because it occurs under
  // a1 and a2, while a1 counts once although it has files under both accounts and tenants. The
  // profiles are direct-profile, c1/s1 and old. The store's marker file is no download of the
  // user's.
  expect(summarizeExportEstimate(scan)).toEqual({
    totalBytes: 13 * 5,
    fileCount: 13,
    accountCount: 2,
    companyCount: 2,
    browserProfileCount: 3,
    downloadFileCount: 1,
  });
});

test.each([
  "korvane",
  "korvane/accounts",
  "korvane/accounts/a1",
  "korvane/accounts/a1/companies/c1",
  "browser-mode/profiles",
  "browser-mode/profiles/c1/s1",
  "browser-mode/direct-profile",
  "browser-mode/downloads",
])("a backup is whole when %s was moved to another disk, and not taken for whole when that is missing", (folder) => {
  for (const place of Object.keys(PLACES)) put(place);
  const scan = () => collectExportFiles(profile, { includeDownloads: true });
  const pathsOf = ({ files }: ReturnType<typeof scan>) => files.map(({ path }) => path).sort();
  // Taken before the move, as the measure for the scan through the link.
  const expected = pathsOf(scan());
  const disk = mkdtempSync(join(tmpdir(), "disk-"));
  renameSync(join(profile, folder), join(disk, "moved"));
  link(folder, join(disk, "moved"));
  const found = scan();
  expect(pathsOf(found)).toEqual(expected);
  expect(found.skippedSymlinks).toEqual([]);

  // Now the link leads nowhere. The scan must not pass that off as an empty folder.
  rmSync(disk, { recursive: true });
  const { files, skippedSymlinks } = scan();
  const missing = files.filter(({ sourcePath }) => !existsSync(sourcePath));
  // Which of the two lists has it depends on the folder. A company's folder has an archive name of
  // its own and becomes a skipped link. The accounts folder has none and becomes a file below the
  // link, whose copy can't succeed.
  expect(missing.length + skippedSymlinks.length).toBe(1);
  expect(skippedSymlinks.every(({ path }) => isSupportedLinkPath(path))).toBe(true);
});

test("an empty profile gives nothing, and downloads come only when asked for", () => {
  expect(collectExportFiles(profile, { includeDownloads: true })).toEqual({ files: [], skippedSymlinks: [] });
  put("browser-mode/downloads/a");
  expect(collectExportFiles(profile, { includeDownloads: false }).files).toEqual([]);
});

/** Root may read everything. */
async function asOrdinaryUser<Result>(work: () => Promise<Result>): Promise<Result> {
  // Windows has no getuid, so the work runs there as it is.
  if (process.getuid?.() !== 0) return work();
  // Changes the effective user only. The real one is still root, which is what allows the way
  // back.
  process.seteuid?.("nobody");
  try {
    return await work();
  } finally {
    // Without this the later tests and the clean-up would go on as nobody.
    process.seteuid?.("root");
  }
}

test("a folder that nobody but its owner may read is left out, and counted", async () => {
  const workspace = "korvane/accounts/a1/companies/c1/workspace";
  for (const place of ["korvane.db", `${workspace}/notes.txt`, `${workspace}/locked/a`, `${workspace}/locked/b`])
    put(place);
  // mkdtemp opens a folder to its owner alone, but the other user has to enter this one and make
  // the copies in it.
  chmodSync(profile, 0o777);
  chmodSync(join(profile, workspace, "locked"), 0);
  const order = { userDataDir: profile, includeDownloads: false, snapshotDir: join(profile, "copies") };
  const snapshot = await asOrdinaryUser(() => takeSnapshot({ ...order, mainDatabaseCopy: "copy.db" }));
  expect(snapshot.entries.map(({ path }) => path)).toEqual([
    "desktop/korvane.db",
    "agent/tenants/a1/c1/workspace/notes.txt",
  ]);
  // One for the locked folder, not two for the files in it: the scan can't see those.
  expect(snapshot.skippedFiles).toHaveLength(1);
});

// Some of these would reach a real place by a wrong way. The global area, for one, maps straight
// into the agent's home, so accounts below it would get round the rules for tenants.
test.each([
  "desktop/auth-session.json",
  "desktop/korvane.db/x",
  "agent/global/dev/secret.key",
  "agent/global/logs/x",
  "agent/global/accounts/a1/companies/c1/store.sqlite",
  "agent/tenants/a1/c1/logs/x",
  "browser/profiles/c1/s1/Default/Cookies",
  "browser/profiles/../s1/Local State",
  "browser/profiles/c1/browser-workspace/Local State",
  "renderer/other.json",
  "downloads",
  "elsewhere/x",
])("an import refuses %s", (path) => {
  expect(isSupportedBackupPath(path)).toBe(false);
  expect(isSupportedLinkPath(path)).toBe(false);
});

test("names that Windows can't hold, or takes for one, get portable ones and are listed", () => {
  const mapper = new PortableNameMapper("win32");
  const names = ["a:b", "Report", "report", "con.txt", "end.", "\\up", "..", ".Quorell-Name-Map.json", "中文"];
  // One mapper and one folder for all names, so their order matters: Report comes first and keeps
  // its name, and report then collides with it.
  const mapped = names.map((name) => mapper.map(["top", name])[1] ?? "");
  const portable = (name: string) => `__quorell_portable__${Buffer.from(name).toString("base64url")}`;
  // For a:b this gives __quorell_portable__YTpi. The Chinese name has nothing that Windows forbids
  // and stays.
  expect(mapped).toEqual(names.map((name) => (["Report", "中文"].includes(name) ? name : portable(name))));
  // A name met before gets the same answer again, not a count at its end. Otherwise the files of
  // one folder would be spread over several.
  expect(mapper.map(["top", "a:b", "inside"])).toEqual(["top", portable("a:b"), "inside"]);

  mapper.writeNameMaps(profile);
  const map = JSON.parse(readFileSync(join(profile, "top/.quorell-name-map.json"), "utf8"));
  expect(map.version).toBe(1);
  // Listed in the order of mapping. Report isn't among them because it was not renamed.
  expect(map.entries.slice(0, 2)).toEqual([
    { original: "a:b", restored: portable("a:b") },
    { original: "report", restored: portable("report") },
  ]);
});

test("Linux keeps such names, but none leads out of its folder or is too long to be made", () => {
  const mapper = new PortableNameMapper("linux");
  expect(mapper.map(["a:b", "Report", "con"])).toEqual(["a:b", "Report", "con"]);
  expect(mapper.map(["a:b", "report"])).toEqual(["a:b", "report"]);
  // Two dots become Li4 behind the prefix, which is an ordinary folder name.
  expect(mapper.map(["..", "..", "etc"]).join("/")).not.toContain("..");
  // 100 characters of three bytes each make 300, over the limit of 255. Base64 would be longer
  // still, so the name becomes the prefix and a SHA-256 in hex, 84 characters in all.
  const [long = ""] = mapper.map(["长".repeat(100)]);
  // Creates the file for real, so the file system itself judges the length.
  put(long);
});

test("the page's settings pass under the earlier product's names, and nothing else does", () => {
  const parse = (preferences: object | string) => parseRendererPreferences(Buffer.from(JSON.stringify(preferences)));
  const language = { "quorell.language.c1": "en", "korvane.language.c1": "zh-CN", "quorell.language.c2": "zh-Hans" };
  // For c1 both names are given and the value under the korvane one counts. For c2 the old name is
  // all there is, and its value moves to the new one. The unknown key is dropped without an error.
  expect(parse({ language, workbenchLayout: { "quorell.workbench-layout.a.c": { x: 1 } }, other: 1 })).toEqual({
    language: { "korvane.language.c1": "zh-CN", "korvane.language.c2": "zh-Hans" },
    workbenchLayout: { "korvane.workbench-layout.a.c": { x: 1 } },
  });
  // In turn: no object, a missing section, an id with a dot in it, a language that isn't offered,
  // and a key that doesn't belong to its section.
  for (const wrong of [
    "text",
    { language: {} },
    { language: { "korvane.language.c.x": "en" }, workbenchLayout: {} },
    { language: { "korvane.language.c": "fr" }, workbenchLayout: {} },
    { language: {}, workbenchLayout: { "korvane.token": {} } },
  ]) {
    expect(() => parse(wrong)).toThrow("Backup renderer preferences are invalid");
  }
});
