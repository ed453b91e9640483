/*
 * Makes keys, manifests, signed packages and the records that match them, and bundles the
 * extraction worker. In `makePlugin` one private key both signs the package and gives the
 * extension id, while digest and size are taken from the finished bytes.
 */
import { createHash, createPublicKey, generateKeyPairSync, type KeyObject } from "node:crypto";
import { join } from "node:path";
import { extensionIdOf, type PackedFile, signCrx3, zipOf } from "@korvane/local-services";
import { bundleForNode } from "@korvane/shell/build";
import type { ManagedBrowserPlugin } from "./ManagedBrowserPlugin.ts";

export const newEcKey = () => generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey;
export const newRsaKey = () => generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey;

/**
 * The public half in the form that a manifest's `key` has: SPKI, DER, Base64.
 */
export function manifestKeyOf(key: KeyObject): string {
  return createPublicKey(key).export({ type: "spki", format: "der" }).toString("base64");
}

/**
 * Given fields win over the defaults, and one set to undefined drops out in `JSON.stringify`.
 */
export function manifestFile(fields: object = {}): PackedFile {
  const manifest = { manifest_version: 3, name: "Test", version: "1.0", ...fields };
  return { name: "manifest.json", content: JSON.stringify(manifest) };
}

/** A package, signed unless it is given, and the record that lists it. */
export function makePlugin(pluginId: string, key = newEcKey(), bytes = signCrx3(zipOf([manifestFile()]), key)) {
  // The version equals the default in `manifestFile`. As the record has a digest, given bytes with
  // another version in their manifest are refused.
  const plugin: ManagedBrowserPlugin = {
    pluginId,
    displayName: pluginId,
    version: "1.0",
    extensionId: extensionIdOf(key),
    downloadUrl: `https://plugins.example/${pluginId}`,
    archiveSha256: createHash("sha256").update(bytes).digest("hex"),
    archiveSizeBytes: bytes.length,
  };
  return { plugin, bytes };
}

/** Bundles the extraction worker as the build does, and gives its path. */
export async function buildExtractionWorker(outDir: string): Promise<string> {
  const entry = join(import.meta.dirname, "../../../../entry/managed-plugin-extract-worker.entry.ts");
  // The input's name, `worker`, becomes the file name returned below.
  await bundleForNode({ input: { worker: entry }, outDir });
  return join(outDir, "worker.js");
}
