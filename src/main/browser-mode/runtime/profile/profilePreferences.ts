import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isMissingFileError, replaceFile } from "@korvane/files";
import { isPlainObject } from "es-toolkit";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";

type Preferences = Record<string, unknown>;

const PASSWORD_DEFAULT_MARKER = ".korvane-direct-password-prompt-defaulted";

/**
 * Makes the browser save downloads into the folder without asking. A store never offers to save passwords; the direct
 * browser does until the user says otherwise. Never fails: the browser then starts with the file as it is.
 */
export async function ensureProfilePreferences(
  profileDir: string,
  downloadDir: string,
  kind: "store" | "direct",
  log: LogBrowserMode,
) {
  const path = preferencesPath(profileDir);
  const marker = join(profileDir, PASSWORD_DEFAULT_MARKER);
  let warning = "failed to prepare the profile directory; skipping profile defaults";
  try {
    // As the browser itself would make it: logins will lie in there.
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    warning = "failed to read existing Preferences; keeping the current file";
    const text = await readPreferencesText(path);
    warning = "existing Preferences is not valid JSON; skipping profile defaults";
    const preferences = asPreferences(JSON.parse(text));

    const isFirstDirectLaunch = kind === "direct" && !existsSync(marker);
    if (kind === "store") preferences.credentials_enable_service = false;
    if (isFirstDirectLaunch) preferences.credentials_enable_service = true;
    const download = { default_directory: downloadDir, prompt_for_download: false, directory_upgrade: true };
    preferences.download = { ...asPreferences(preferences.download), ...download };
    preferences.savefile = { ...asPreferences(preferences.savefile), default_directory: downloadDir };

    warning = "failed to write Preferences; launching with the existing file";
    await writePreferences(path, preferences);
    if (isFirstDirectLaunch) await writeFile(marker, "");
  } catch (error) {
    log("warn", `[download] ${warning}`, summarizeError(error));
  }
}

/** Shows the bookmark bar unless the user has chosen. A file that can't be read is left alone. */
export async function patchBookmarkBar(profileDir: string): Promise<void> {
  const path = preferencesPath(profileDir);
  const preferences = await readPreferencesText(path)
    .then((text) => asPreferences(JSON.parse(text)))
    .catch(() => undefined);
  const bar = asPreferences(preferences?.bookmark_bar);
  if (!preferences || typeof bar.show_on_all_tabs === "boolean") return;
  await writePreferences(path, { ...preferences, bookmark_bar: { ...bar, show_on_all_tabs: true } });
}

function preferencesPath(profileDir: string): string {
  return join(profileDir, "Default", "Preferences");
}

async function readPreferencesText(path: string): Promise<string> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    if (isMissingFileError(error)) return "{}";
    throw error;
  }
}

function writePreferences(path: string, preferences: Preferences): Promise<void> {
  return replaceFile(path, JSON.stringify(preferences), { mode: 0o600 });
}

function asPreferences(value: unknown): Preferences {
  return isPlainObject(value) ? value : {};
}
