/*
 * Keeps the choice in memory and backs it with a JSON file, which is read once at creation and
 * replaced on each change.
 */
import { replaceFileSync } from "@korvane/files";
import { openRecord, z } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { readPreferenceFile } from "../system/readPreferenceFile.ts";

/** Whether new inbox messages are shown as system notifications. */
export interface InboxNotificationPreference {
  getEnabled(): boolean;
  /** Throws, and keeps the old value, when the file can't be written. */
  setEnabled(enabled: boolean): boolean;
}

const StoredPreference = openRecord({ schemaVersion: z.literal(1), systemNotificationsEnabled: z.boolean() });

export function createInboxNotificationPreference(path: string, log: Logger): InboxNotificationPreference {
  const stored = readPreferenceFile(path, StoredPreference, (error) =>
    log.warn("[inbox-notifications] failed to read preferences", error),
  );
  // Without a usable stored value, notifications are on.
  let enabled = stored?.systemNotificationsEnabled ?? true;
  return {
    getEnabled: () => enabled,
    setEnabled(next) {
      // Writing comes before the assignment, so a failed write leaves memory and file in
      // agreement. An unchanged value isn't written at all.
      if (next !== enabled)
        replaceFileSync(path, JSON.stringify({ schemaVersion: 1, systemNotificationsEnabled: next }));
      enabled = next;
      return enabled;
    },
  };
}
