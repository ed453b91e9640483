import { findStorageTrouble, type StorageTrouble, systemErrorCode } from "@korvane/files";
import { type Shell, ShellUnavailableError } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";
import { MISSING_SOFTWARE_TEXTS } from "../system/MissingSoftwareNotices.ts";

const OPEN_DATA_DIRECTORY = 1;

const STORAGE_ADVICE: Record<StorageTrouble, (folder: string) => string> = {
  "disk-full": (folder) => `The disk that holds ${folder} is full. Free some space, then start Korvane again.`,
  "read-only": (folder) => `The folder ${folder} is read-only. Make it writable, then start Korvane again.`,
};

const damagedDatabase = (folder: string) =>
  `The file korvane.db in ${folder} is damaged. Move it to another place, with all files whose names begin like that, ` +
  "then start Korvane again. Your chats are kept; drafts, favorites and open tabs are lost.";

const DATABASE_ADVICE: Record<string, (folder: string) => string> = {
  SQLITE_CORRUPT: damagedDatabase,
  SQLITE_NOTADB: damagedDatabase,
  UNSUPPORTED_SCHEMA_VERSION: (folder) =>
    `A newer version of Korvane has used the data in ${folder}. Install that version, or a later one, to open it.`,
};

/** Tells the user, then ends the process whatever the answer. */
export async function showStartupFailedDialog(
  failure: unknown,
  { app, dialogs, desktop }: Pick<Shell, "app" | "dialogs" | "desktop">,
  log: Logger,
): Promise<void> {
  const advice = adviceOnChromium(failure, app.systemLocale());
  const reason = advice ?? reasonFor(failure, app.path("userData"));
  try {
    const { button } = await dialogs.message({
      type: "error",
      title: "Startup Failed",
      message: advice ?? "The application could not initialize. Please restart.",
      detail: advice ? undefined : reason,
      buttons: ["Quit", "Open Data Directory"],
      defaultId: 0,
      cancelId: 0,
    });
    const refusal = button === OPEN_DATA_DIRECTORY ? await desktop.openPath(app.path("userData")) : "";
    if (refusal) log.warn("[bootstrap] the data directory could not be opened:", refusal);
  } catch (error) {
    log.warn("[bootstrap] the startup failure could not be shown:", error);
    // Without a display, the terminal is all that is left.
    console.error(`Startup Failed\n${reason}`);
  }
  app.exit(1);
}

/** No restart helps whoever has no Chromium, or only the snap. */
function adviceOnChromium(failure: unknown, locale: string): string | undefined {
  if (!(failure instanceof ShellUnavailableError && failure.feature === "windows")) return undefined;
  return textLookup(MISSING_SOFTWARE_TEXTS, normalizeUiLanguage(locale))("chromium", { packages: "chromium" });
}

/** The error's own words, after what the user can do about it where that is known. */
function reasonFor(failure: unknown, userDataDir: string): string {
  // Whoever stumbles over a full or read-only disk seldom says so: SQLite calls it "disk I/O error".
  const trouble = findStorageTrouble(userDataDir);
  const advice = trouble ? STORAGE_ADVICE[trouble] : DATABASE_ADVICE[systemErrorCode(failure) ?? ""];
  return advice ? `${advice(userDataDir)}\n\n${errorMessage(failure)}` : errorMessage(failure);
}
