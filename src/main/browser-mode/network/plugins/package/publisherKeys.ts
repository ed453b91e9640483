import { createHash, createPublicKey, type KeyObject } from "node:crypto";

/** The browser's spelling of an id: a letter from "a" to "p" for each half of its 16 bytes. */
export function spellExtensionId(id: Buffer): string {
  return [...id].map((byte) => String.fromCharCode(97 + (byte >> 4), 97 + (byte & 15))).join("");
}

export function extensionIdOfKey(der: Buffer): string {
  return spellExtensionId(createHash("sha256").update(der).digest().subarray(0, 16));
}

/** Nothing when the bytes are more than the key, or another spelling of it: the id is the digest of these very bytes. */
export function readPublicKey(der: Buffer): KeyObject | undefined {
  const key = createPublicKey({ key: der, format: "der", type: "spki" });
  return key.export({ format: "der", type: "spki" }).equals(der) ? key : undefined;
}
