/*
 * Splits a CRX3 package into its header and its ZIP, and accepts it only if a key that yields the
 * expected extension id has signed both. The header is a protobuf message with further messages
 * inside: the proofs, each a public key with a signature, and the signed header, which states the
 * id. `splitPackage` cuts the bytes, `findProof` picks the publisher's proof, and `verifyCrx3`
 * feeds the signed parts to the verifier. Bytes without the opening mark skip all this and come
 * back without a `manifestKey`.
 */
import { createVerify } from "node:crypto";
import { ManagedPluginError, throwIfCancelled } from "../ManagedPluginError.ts";
import { forEachSlice } from "./forEachSlice.ts";
import { type ProtobufFields, parseProtobufFields, singleField } from "./protobufFields.ts";
import { extensionIdOfKey, readPublicKey, spellExtensionId } from "./publisherKeys.ts";

export interface PluginPackage {
  /** A ZIP. */
  archive: Buffer;
  /** The key that has signed it, in Base64. A plain ZIP has none. */
  manifestKey?: string;
}

/** "Cr24", the format's version and the header's size, four bytes each. */
const PREAMBLE_BYTES = 12;
const MAX_HEADER_BYTES = 1024 * 1024;
/**
 * The names double as Node's `asymmetricKeyType` values, against which the key found in the proof
 * is compared.
 */
const PROOF_FIELDS = { rsa: 2, ec: 3 };
const SIGNED_HEADER_FIELD = 10_000;

/** Fails unless the owner of this extension id has signed the package. What is no CRX passes as a plain ZIP. */
export async function verifyCrx3(bytes: Buffer, extensionId: string, signal: AbortSignal): Promise<PluginPackage> {
  if (bytes.toString("latin1", 0, 4) !== "Cr24") return { archive: bytes };
  try {
    const { header, archive } = splitPackage(bytes);
    const signedHeader = singleField(header, SIGNED_HEADER_FIELD);
    const crxId = singleField(parseProtobufFields(signedHeader), 1);
    if (crxId.length !== 16) throw new Error("Invalid CRX3 identity");
    // The id must match twice: as the signed header states it, and as the digest of a proof's
    // public key.
    const proof = spellExtensionId(crxId) === extensionId && findProof(header, extensionId);
    if (!proof) throw new Error("CRX3 publisher identity does not match extensionId");
    const key = readPublicKey(proof.publicKey);
    if (!key || key.asymmetricKeyType !== proof.keyType) throw new Error("Invalid CRX3 public key");

    // The size is signed too, as four little-endian bytes, which fixes the border between signed
    // header and archive. The verifier must get text, size, signed header and archive in just this
    // order.
    const signedHeaderSize = Buffer.alloc(4);
    signedHeaderSize.writeUInt32LE(signedHeader.length);
    const verifier = createVerify("sha256").update("CRX3 SignedData\0").update(signedHeaderSize).update(signedHeader);
    await forEachSlice(archive, signal, (slice) => verifier.update(slice));
    if (!verifier.verify(key, proof.signature)) throw new Error("Invalid CRX3 signature");
    return { archive, manifestKey: proof.publicKey.toString("base64") };
  } catch (error) {
    // An abort while the archive is being hashed lands here as well, and must not be reported as a
    // wrong identity.
    throwIfCancelled(signal);
    const message = "Managed browser plugin CRX3 identity is invalid";
    throw new ManagedPluginError("BROWSER_PLUGIN_IDENTITY_MISMATCH", message, error);
  }
}

function splitPackage(bytes: Buffer): { header: ProtobufFields; archive: Buffer } {
  if (bytes.length < PREAMBLE_BYTES || bytes.readUInt32LE(4) !== 3) throw new Error("Unsupported CRX version");
  const headerSize = bytes.readUInt32LE(8);
  const archiveStart = PREAMBLE_BYTES + headerSize;
  // At least one byte must follow the header: with a header of 500 bytes the archive starts at
  // 512, so the package needs 513 or more.
  if (headerSize > MAX_HEADER_BYTES || archiveStart >= bytes.length) throw new Error("Invalid CRX3 header size");
  return {
    header: parseProtobufFields(bytes.subarray(PREAMBLE_BYTES, archiveStart)),
    archive: bytes.subarray(archiveStart),
  };
}

/** The publisher's. Others may have signed too, a web store for one. */
function findProof(header: ProtobufFields, extensionId: string) {
  for (const [keyType, number] of Object.entries(PROOF_FIELDS)) {
    for (const bytes of header.get(number) ?? []) {
      const fields = parseProtobufFields(bytes);
      const [publicKey, signature] = [singleField(fields, 1), singleField(fields, 2)];
      // Proofs before the matching one must parse too, since a malformed one throws.
      if (extensionIdOfKey(publicKey) === extensionId) return { keyType, publicKey, signature };
    }
  }
  return undefined;
}
