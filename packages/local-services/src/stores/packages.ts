import { createHash, createPublicKey, type KeyObject, sign } from "node:crypto";
import { crc32 } from "node:zlib";

export interface PackedFile {
  name: string;
  content: string;
  /** Type and permissions, as `stat` gives them. */
  mode?: number;
}

const FIRST_OF_JANUARY_1980 = 0x21;

/** Without compression and without the time, so that the same files always have the same digest. */
export function zipOf(files: PackedFile[]): Buffer {
  const [bodies, directory]: [Buffer[], Buffer[]] = [[], []];
  let offset = 0;
  for (const { name: path, content: text, mode = 0o100644 } of files) {
    const [name, content] = [Buffer.from(path), Buffer.from(text)];
    const [neededVersion, hasUtf8Names, madeOnUnix] = [20, 0x800, 0x314];
    const common = Buffer.concat([
      uint16(neededVersion, hasUtf8Names, 0, 0, FIRST_OF_JANUARY_1980),
      uint32(crc32(content), content.length, content.length),
      uint16(name.length, 0),
    ]);
    const body = Buffer.concat([uint32(0x04034b50), common, name, content]);
    bodies.push(body);
    directory.push(uint32(0x02014b50), uint16(madeOnUnix), common, uint16(0, 0, 0, 0, mode), uint32(offset), name);
    offset += body.length;
  }
  const listing = Buffer.concat(directory);
  const counts = uint16(0, 0, files.length, files.length);
  return Buffer.concat([...bodies, listing, uint32(0x06054b50), counts, uint32(listing.length, offset), uint16(0)]);
}

/** A CRX3 package with a proof by each key, RSA or EC. It bears the id of the publisher's key. */
export function signCrx3(archive: Buffer, publisher: KeyObject, signers = [publisher]): Buffer {
  const signedHeader = field(1, crxIdOf(publisher));
  const signed = Buffer.concat([Buffer.from("CRX3 SignedData\0"), uint32(signedHeader.length), signedHeader, archive]);
  const proofs = signers.map((key) => {
    const proof = Buffer.concat([field(1, publicKeyOf(key)), field(2, sign("sha256", signed, key))]);
    return field(key.asymmetricKeyType === "rsa" ? 2 : 3, proof);
  });
  const header = Buffer.concat([...proofs, field(10_000, signedHeader)]);
  return Buffer.concat([Buffer.from("Cr24"), uint32(3, header.length), header, archive]);
}

/** The id of the extensions that this private key signs. */
export function extensionIdOf(publisher: KeyObject): string {
  return crxIdOf(publisher)
    .toString("hex")
    .replace(/./g, (digit) => "abcdefghijklmnop".charAt(Number.parseInt(digit, 16)));
}

function crxIdOf(key: KeyObject): Buffer {
  return createHash("sha256").update(publicKeyOf(key)).digest().subarray(0, 16);
}

function publicKeyOf(key: KeyObject): Buffer {
  return createPublicKey(key).export({ type: "spki", format: "der" });
}

/** A protocol buffer's field of bytes. */
function field(number: number, value: Buffer): Buffer {
  return Buffer.concat([Buffer.from([...varint(number * 8 + 2), ...varint(value.length)]), value]);
}

function varint(value: number): number[] {
  return value < 128 ? [value] : [128 + (value % 128), ...varint(value >>> 7)];
}

function uint16(...values: number[]): Buffer {
  return Buffer.from(values.flatMap((value) => [value & 0xff, value >>> 8]));
}

function uint32(...values: number[]): Buffer {
  return uint16(...values.flatMap((value) => [value & 0xffff, value >>> 16]));
}
