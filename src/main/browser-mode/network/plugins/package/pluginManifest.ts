/*
 * Ties an unpacked extension folder to the plugin record it was prepared for, by the `key` in its
 * manifest.json. `verifyManifestIdentity` takes the key through its encoding, its DER form and the
 * id derived from it, and answers with the metadata that the cache stores beside the plugin.
 * `addMissingManifestKey` only fills a gap, so its result still has to pass that check. A manifest
 * that can't be read or doesn't fit ends in one kind of `ManagedPluginError`, which carries the
 * real reason as its cause.
 */
import { createHash } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { checked, keepingRecord, nonEmptyText, z } from "@korvane/protocol";
import type { ManagedBrowserPlugin } from "../ManagedBrowserPlugin.ts";
import { ManagedPluginError } from "../ManagedPluginError.ts";
import { extensionIdOfKey, readPublicKey } from "./publisherKeys.ts";

export interface ManagedPluginCacheMetadata {
  schemaVersion: 1;
  pluginId: string;
  version: string;
  archiveSha256?: string;
  extensionId: string;
  manifestKeySha256: string;
}

const MANIFEST_FILE = "manifest.json";

const Manifest = keepingRecord({
  manifest_version: z.literal([2, 3]),
  name: nonEmptyText,
  version: nonEmptyText,
  key: z.string().optional(),
});

/** Fails unless the browser will load the folder under the plugin's extension id. */
export async function verifyManifestIdentity(
  folder: string,
  { pluginId, version, archiveSha256, extensionId }: ManagedBrowserPlugin,
): Promise<ManagedPluginCacheMetadata> {
  try {
    const { key = "", version: manifestVersion } = await readManifest(folder);
    // Versions are compared only if the record has an archive digest. Otherwise the manifest may
    // state another one, and the metadata still takes the record's.
    if (archiveSha256 && manifestVersion !== version) {
      throw new Error("Managed browser plugin manifest version differs from launch-config");
    }
    // `Buffer.from` skips characters that aren't Base64 instead of failing, so the text has to be
    // checked before it is decoded.
    if (!/^[A-Za-z0-9+/]+={0,2}$/.test(key) || key.length % 4 !== 0) throw new Error("Invalid public key encoding");
    const der = Buffer.from(key, "base64");
    if (!readPublicKey(der)) throw new Error("Invalid public key DER");
    if (extensionIdOfKey(der) !== extensionId) throw new Error("Manifest identity does not match extensionId");
    const manifestKeySha256 = createHash("sha256").update(der).digest("hex");
    // Without a digest the spread adds no property at all. One that is present but undefined would
    // make `isEqual` in the cache differ from the metadata parsed from JSON.
    const digest = archiveSha256 && { archiveSha256 };
    return { schemaVersion: 1, pluginId, version, ...digest, extensionId, manifestKeySha256 };
  } catch (error) {
    throw invalidManifest(error);
  }
}

/** Without a key in its manifest, an unpacked extension would get an id made of its folder's path. */
export async function addMissingManifestKey(folder: string, key: string): Promise<void> {
  const manifest = await readManifest(folder).catch((error) => Promise.reject(invalidManifest(error)));
  // A key that is already there stays, even if it differs from the given one.
  if (manifest.key) return;
  await writeFile(join(folder, MANIFEST_FILE), JSON.stringify({ ...manifest, key }), { flush: true });
}

async function readManifest(folder: string) {
  // The decoder drops a byte order mark, as the browser does.
  return checked(Manifest, JSON.parse(new TextDecoder().decode(await readFile(join(folder, MANIFEST_FILE)))));
}

function invalidManifest(cause: unknown): ManagedPluginError {
  const message = "Managed browser plugin manifest identity is invalid";
  return new ManagedPluginError("BROWSER_PLUGIN_IDENTITY_MISMATCH", message, cause);
}
