/*
 * Joins fixed names to the user-data folder it is given, so equal input gives equal paths, and
 * another folder gives a separate set.
 */
import { join } from "node:path";

/**
 * Derived from the function, so an entry added there is in the type too.
 */
export type UserDataPaths = ReturnType<typeof resolveUserDataPaths>;

/** The files and folders of a user-data folder. Touches none of them. */
export function resolveUserDataPaths(userDataDir: string) {
  // These names are what a later start looks for: under a changed name, the existing file would no
  // longer be found.
  return {
    userDataDir,
    dbPath: join(userDataDir, "korvane.db"),
    korvaneHome: join(userDataDir, "korvane"),
    authSessionPath: join(userDataDir, "auth-session.json"),
    appContextPath: join(userDataDir, "app-context.json"),
    logShipperCursorPath: join(userDataDir, "log-shipper-cursor.json"),
    pendingLogsDir: join(userDataDir, "pending-logs"),
    pendingUpdatePath: join(userDataDir, "pending-update.json"),
    testTagPath: join(userDataDir, "test-tag.json"),
    keepAwakePath: join(userDataDir, "keep-awake.json"),
    keyringNoticePath: join(userDataDir, "keyring-notice.json"),
    notificationPreferencesPath: join(userDataDir, "notification-preferences.json"),
    compiledCodeDir: join(userDataDir, "compiled-code"),
    healthJournalPath: join(userDataDir, "diagnostics", "process-health.jsonl"),
  };
}
