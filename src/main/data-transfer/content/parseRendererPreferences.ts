/*
 * Turns the bytes of saved page settings into checked RendererPreferences. The JSON is cut down to
 * two groups, keys with the earlier prefix are renamed, and the check comes last, so it judges the
 * renamed keys.
 */
import { check, isPlainObject } from "@korvane/protocol";
import { RendererPreferences } from "#shared/dataTransfer/RendererPreferences.ts";

/** The earlier product's page kept the same settings under its own name. */
const EARLIER_PREFIX = /^quorell\./;

export function parseRendererPreferences(bytes: Uint8Array): RendererPreferences {
  const result = check(RendererPreferences, readPreferences(bytes));
  if (result.ok) return result.value;
  throw Object.assign(new Error("Backup renderer preferences are invalid"), { code: "BACKUP_PREFERENCES_INVALID" });
}

function readPreferences(bytes: Uint8Array): unknown {
  try {
    // Object() lets a JSON null be destructured: both groups are then undefined.
    const { language, workbenchLayout }: Record<string, unknown> = Object(JSON.parse(Buffer.from(bytes).toString()));
    return { language: underOurName(language), workbenchLayout: underOurName(workbenchLayout) };
  } catch {
    return undefined;
  }
}

/** Where both are there, ours is the newer. */
function underOurName(entries: unknown): unknown {
  if (!isPlainObject(entries)) return entries;
  const renamed = Object.entries(entries).map(([key, value]) => [key.replace(EARLIER_PREFIX, "korvane."), value]);
  // The later spread wins: {"quorell.a": 1, "korvane.a": 2} becomes {"korvane.a": 2}, whatever
  // their order.
  return {
    ...Object.fromEntries(renamed),
    ...Object.fromEntries(Object.entries(entries).filter(([key]) => !EARLIER_PREFIX.test(key))),
  };
}
