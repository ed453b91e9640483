import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import {
  resolveServiceSettings,
  SERVICE_SETTINGS_FILE,
  type ServiceSettings,
  type SettingSources,
  type Variables,
} from "./serviceSettings.ts";

/** The settings of this launch. A broken file is named in `refused` and counts as empty. */
export function loadServiceSettings(
  sources: Omit<SettingSources, "stored"> & { userDataDir: string },
): ServiceSettings {
  const stored = readStored(join(sources.userDataDir, SERVICE_SETTINGS_FILE));
  const settings = resolveServiceSettings({ ...sources, stored: stored ?? {} });
  return stored ? settings : { ...settings, refused: [SERVICE_SETTINGS_FILE, ...settings.refused] };
}

function readStored(path: string): Variables | undefined {
  if (!existsSync(path)) return {};
  try {
    const entries = Object.entries<unknown>(JSON.parse(readFileSync(path, "utf8")));
    return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
  } catch {
    return undefined;
  }
}
