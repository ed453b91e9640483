/*
 * Reads and writes what closing the window should do, as one row of the preference table.
 */
import type { Database } from "@korvane/db";
import { checked, ifValid } from "@korvane/protocol";
import { CloseBehavior } from "#shared/localData/closeBehavior.ts";

const KEY = "window_close_behavior";
/** Earlier versions only remembered that the user had agreed to closing into the tray. */
const OLDER_KEY = "close_to_tray_hint_seen";

export function readCloseBehavior(database: Database): CloseBehavior {
  const preference = database.prepare("SELECT value FROM desktop_preference WHERE preference_key = ?").pluck();
  const stored = preference.get(KEY);
  // The older key counts only while the current one has no row: "true" gives "hide", anything else
  // "ask".
  if (stored === undefined) return preference.get(OLDER_KEY) === "true" ? "hide" : "ask";
  // An invalid value gives "ask", without a look at the older key.
  return ifValid(CloseBehavior, stored) ?? "ask";
}

export function writeCloseBehavior(database: Database, behavior: CloseBehavior): void {
  database
    .prepare("INSERT OR REPLACE INTO desktop_preference (preference_key, value, updated_at) VALUES (?, ?, ?)")
    .run(KEY, checked(CloseBehavior, behavior), Date.now());
}
