import { randomUUID } from "node:crypto";
import { mkdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { flushFolder, isMissingFileError, replaceFile, retryTransientFileOp } from "@korvane/files";
import { isEqual } from "es-toolkit";
import type { ManagedBrowserPlugin } from "./ManagedBrowserPlugin.ts";
import { ManagedPluginError } from "./ManagedPluginError.ts";
import { verifyManifestIdentity } from "./package/pluginManifest.ts";

const READY_FILE = ".ready";
const METADATA_FILE = ".metadata.json";

/** The folder in which the plugin lies unpacked. */
export function cacheEntryPath(userDataPath: string, plugin: ManagedBrowserPlugin): string {
  const { pluginId, version, archiveSha256 = "" } = plugin;
  const path = join(userDataPath, "browser-mode", "managed-plugins", pluginId, version, archiveSha256);
  // The browser gets its extensions as one list, parted by commas.
  if (!/[,\p{Cc}]/u.test(path)) return path;
  const message = "Managed browser plugin cache path cannot be used by Chromium";
  throw new ManagedPluginError("BROWSER_PLUGIN_VERSION_UNAVAILABLE", message);
}

export function isCompleteEntry(path: string): Promise<boolean> {
  return stat(join(path, READY_FILE)).then(
    (marker) => marker.isFile(),
    () => false,
  );
}

/** Fails unless the complete entry holds this very plugin. */
export async function verifyEntry(path: string, plugin: ManagedBrowserPlugin): Promise<void> {
  const expected = await verifyManifestIdentity(path, plugin);
  const metadataPath = join(path, METADATA_FILE);
  const invalid = (cause?: unknown) =>
    new ManagedPluginError(
      "BROWSER_PLUGIN_IDENTITY_MISMATCH",
      "Managed browser plugin cache metadata is invalid",
      cause,
    );
  let stored: unknown;
  try {
    stored = JSON.parse(await readFile(metadataPath, "utf8"));
  } catch (error) {
    if (!isMissingFileError(error)) throw invalid(error);
    const temporaryName = `${METADATA_FILE}.${randomUUID()}.partial`;
    return replaceFile(metadataPath, JSON.stringify(expected), { temporaryName });
  }
  if (!isEqual(stored, expected)) throw invalid();
}

/** Makes a complete entry of an unpacked folder, if it holds this very plugin. */
export async function completeEntry(folder: string, plugin: ManagedBrowserPlugin): Promise<void> {
  const metadata = await verifyManifestIdentity(folder, plugin);
  await writeFile(join(folder, METADATA_FILE), JSON.stringify(metadata), { flush: true });
  await writeFile(join(folder, READY_FILE), "", { flush: true });
}

/** In one step, so that no launch finds half an entry. An incomplete one that lies there gives way. */
export async function moveIntoCache(folder: string, path: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const discarded = `${path}.invalid-${randomUUID()}`;
  try {
    await retryTransientFileOp(() => rename(path, discarded));
    // Nothing looks for it under that name, so it does no harm if it stays.
    rm(discarded, { recursive: true, force: true }).catch(() => {});
  } catch (error) {
    if (!isMissingFileError(error)) throw error;
  }
  await retryTransientFileOp(() => rename(folder, path));
  await flushFolder(dirname(path));
}
