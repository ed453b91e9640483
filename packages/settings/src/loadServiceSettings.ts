/*
 * Reads the stored settings from the user data folder and passes them on with the other sources to
 * be resolved. A file that doesn't exist counts as empty, while one that is there but unusable
 * ends in an error. The error names the path and the fault, and never quotes a value.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import {
  resolveServiceSettings,
  SERVICE_SETTINGS_FILE,
  type ServiceSettings,
  type SettingSources,
  type Variables,
} from "./serviceSettings.ts";

class ServiceSettingsError extends Error {
  override readonly name = "ServiceSettingsError";
  readonly code = "SERVICE_SETTINGS_UNREADABLE";

  constructor(path: string, fault: string) {
    super(`${path} can't be read: ${fault}. Correct or remove the file.`);
  }
}

/** The settings of this launch. Throws for a file that can't be read: without it, other services would be used. */
export function loadServiceSettings(
  sources: Omit<SettingSources, "stored"> & { userDataDir: string },
): ServiceSettings {
  return resolveServiceSettings({ ...sources, stored: readStored(join(sources.userDataDir, SERVICE_SETTINGS_FILE)) });
}

function readStored(path: string): Variables {
  const stored = readJson(path);
  if (typeof stored !== "object" || stored === null || Array.isArray(stored)) {
    throw new ServiceSettingsError(path, "it doesn't hold a JSON object");
  }
  // A null counts as not set, so a name may stay in the file without a value.
  const entries = Object.entries(stored).filter(([, value]) => value !== null);
  // Numbers and booleans are refused, not converted: a port has to be written as "18700", with
  // quotes.
  const [name] = entries.find(([, value]) => typeof value !== "string") ?? [];
  if (name) throw new ServiceSettingsError(path, `the value of ${name} is not in quotes`);
  return Object.fromEntries(entries);
}

function readJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    // A failed read carries a code such as ENOENT, and a parse error carries none; this tells the
    // two apart below.
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === "ENOENT") return {};
    // The parser's own words may quote the file, with a key in it.
    const place = / at position \d+/.exec(message)?.[0] ?? "";
    throw new ServiceSettingsError(path, code ?? `it is not valid JSON${place}`);
  }
}
