import { mkdirSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { readJsonFile } from "@korvane/files";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import { claimDownloadDir, resolveDownloadDir } from "./browserFolders.ts";
import { ensureProfilePreferences, patchBookmarkBar } from "./profilePreferences.ts";
import { resolveManagedExtensionDirs } from "./resolveManagedExtensionDirs.ts";

function createProfile() {
  const profileDir = temporaryFolder();
  mkdirSync(join(profileDir, "Default"));
  const log = vi.fn();
  async function prepare(downloadDir: string, kind: "store" | "direct" = "direct"): Promise<void> {
    await ensureProfilePreferences(profileDir, downloadDir, kind, log);
    await patchBookmarkBar(profileDir);
  }
  return { file: join(profileDir, "Default/Preferences"), prepare, log };
}

test("a new profile gets the defaults, and later launches keep what the user chose", async () => {
  const { file, prepare } = createProfile();
  const download = { prompt_for_download: false, directory_upgrade: true };
  await prepare("/first");
  expect(readJsonFile(file)).toEqual({
    credentials_enable_service: true,
    download: { ...download, default_directory: "/first" },
    savefile: { default_directory: "/first" },
    bookmark_bar: { show_on_all_tabs: true },
  });

  const chosen = { credentials_enable_service: false, bookmark_bar: { show_on_all_tabs: false }, homepage: "x" };
  writeFileSync(file, JSON.stringify({ ...chosen, download: { extensions_to_open: "pdf" }, savefile: [1] }));
  await prepare("/second");
  expect(readJsonFile(file)).toEqual({
    ...chosen,
    download: { ...download, default_directory: "/second", extensions_to_open: "pdf" },
    savefile: { default_directory: "/second" },
  });
});

test("a store's password saving is turned off again at every launch", async () => {
  const { file, prepare } = createProfile();
  writeFileSync(file, JSON.stringify({ credentials_enable_service: true }));
  await prepare("/downloads", "store");
  expect(readJsonFile(file)).toMatchObject({ credentials_enable_service: false });
});

test("a store loads our extension first, and plugins only from folders inside their cache", async () => {
  const home = realpathSync(temporaryFolder());
  const at = (path: string) => join(home, path);
  for (const folder of ["ours", "cache/plugin", "cache/a,b", "cache-beside"])
    mkdirSync(at(folder), { recursive: true });
  symlinkSync(at("cache-beside"), at("cache/link"));
  symlinkSync(at("cache/a,b"), at("cache/hidden-comma"));
  writeFileSync(at("cache/file"), "");
  const resolve = (...paths: string[]) => resolveManagedExtensionDirs(at("ours"), paths.map(at), at("cache"));

  expect(await resolve("cache/plugin", "cache/plugin")).toEqual([at("ours"), at("cache/plugin")]);
  for (const outside of ["cache/link", "cache-beside", "cache"])
    await expect(resolve(outside)).rejects.toThrow("must belong");
  await expect(resolve("cache/file")).rejects.toThrow("Browser extension directory required");
  await expect(resolve("cache/hidden-comma")).rejects.toThrow("Invalid browser extension path");
});

test("preferences that aren't JSON are left as they are", async () => {
  const { file, prepare, log } = createProfile();
  writeFileSync(file, '{"cut');
  await prepare("/downloads");
  expect(readFileSync(file, "utf8")).toBe('{"cut');
  expect(log.mock.calls).toMatchObject([["warn", expect.stringContaining("is not valid JSON"), {}]]);
});

test.each([
  [" Shop: A*B. ", "c1", "Shop_ A_B"],
  ["...", "c1", "c1"],
  [".. .", "c1", "c1"],
  [undefined, "../../x", ".._.._x"],
  [" ", "..", "_"],
])("the company %j with the id %j downloads below %j", (companyName, companyId, folder) => {
  const downloadDir = resolveDownloadDir("/data", { companyName, companyId, storeId: "s1" });
  expect(downloadDir).toBe(`/data/browser-mode/downloads/${folder}/s1`);
});

test("stores of the same name have download folders of their own, and each keeps the one it has", () => {
  const home = temporaryFolder();
  const company = join(home, "browser-mode/downloads/Acme");
  mkdirSync(join(company, "Main_ shop"), { recursive: true });
  const claim = (storeId: string, storeName: string) => {
    const folder = claimDownloadDir(home, { companyName: "Acme", companyId: "c1", storeName, storeId });
    mkdirSync(folder, { recursive: true });
    return relative(company, folder);
  };
  const launches = () => [claim("s1", "Main: shop"), claim("s2", "Main* shop"), claim("s3", "Other")];
  const folders = ["Main_ shop", "Main_ shop (s2)", "Other"];
  expect(launches()).toEqual(folders);
  rmSync(join(company, "Main_ shop"), { recursive: true });
  expect(launches().reverse()).toEqual(folders.reverse());
});
