import { UnreadableFileError } from "./unreadable.ts";

/** No browser holds a longer text, and a part is read as one. */
const LONGEST_TEXT = 2 ** 29 - 24;
const DIRECTORY_END = 0x06054b50;
const DIRECTORY_ENTRY = 0x02014b50;
const LONG_SIZES = 1;
const IN_LONG_SIZES = 0xffffffff;
const GZIP_START = Uint8Array.of(0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0xff);
const LONGEST_PLAIN_BLOCK = 0xffff;

type Parts = Map<string, Uint8Array<ArrayBuffer>>;

/**
 * The parts of an office file by their names, without its pictures. Each is compared with the checksum that the file
 * holds for it: what is left of a damaged part would pass for all that was in it.
 */
export async function unpackZip(zip: Uint8Array<ArrayBuffer>): Promise<Parts> {
  return readParts(zip).catch((error) => {
    throw error instanceof UnreadableFileError ? error : new UnreadableFileError("damaged");
  });
}

async function readParts(zip: Uint8Array<ArrayBuffer>): Promise<Parts> {
  const view = new DataView(zip.buffer, zip.byteOffset, zip.byteLength);
  let end = zip.length - 22;
  while (end >= 0 && view.getUint32(end, true) !== DIRECTORY_END) end--;

  const parts: Parts = new Map();
  let at = view.getUint32(end + 16, true);
  for (let left = view.getUint16(end + 10, true); left > 0; left--) {
    if (view.getUint32(at, true) !== DIRECTORY_ENTRY) throw new UnreadableFileError("damaged");
    const extra = at + 46 + view.getUint16(at + 28, true);
    const next = extra + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
    const name = new TextDecoder().decode(zip.subarray(at + 46, extra));
    if (!name.includes("/media/")) {
      const [size = 0, packedSize = 0, start = 0] = sizesOf(view, at, extra);
      // Trying would take a minute and more memory than the window has.
      if (size > LONGEST_TEXT) throw new UnreadableFileError("tooLarge");
      const data = start + 30 + view.getUint16(start + 26, true) + view.getUint16(start + 28, true);
      const packed = zip.subarray(data, data + packedSize);
      const isPlain = view.getUint16(at + 10, true) === 0;
      parts.set(name, await unpack(isPlain ? plainBlocksOf(packed) : [packed], size, view.getUint32(at + 16, true)));
    }
    at = next;
  }
  return parts;
}

/** Unpacked, packed, and where the part begins. Those that take more than four bytes stand among the extra fields. */
function sizesOf(view: DataView, entry: number, extra: number): number[] {
  const sizes = [24, 20, 42].map((at) => view.getUint32(entry + at, true));
  let field = extra;
  const end = extra + view.getUint16(entry + 30, true);
  while (field < end && view.getUint16(field, true) !== LONG_SIZES) field += 4 + view.getUint16(field + 2, true);
  let long = field + 4;
  return sizes.map((size) => {
    if (size !== IN_LONG_SIZES || field >= end) return size;
    long += 8;
    return Number(view.getBigUint64(long - 8, true));
  });
}

/** As a file of the kind whose checksum the browser compares by itself. */
async function unpack(blocks: Uint8Array<ArrayBuffer>[], size: number, checksum: number) {
  const end = new DataView(new ArrayBuffer(8));
  end.setUint32(0, checksum, true);
  end.setUint32(4, size, true);
  const packed = new Blob([GZIP_START, ...blocks, end]).stream();
  const reader = packed.pipeThrough(new DecompressionStream("gzip")).getReader();
  const unpacked = new Uint8Array(size);
  let filled = 0;
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    unpacked.set(next.value, filled);
    filled += next.value.length;
  }
  return unpacked;
}

function plainBlocksOf(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  const blocks: Uint8Array<ArrayBuffer>[] = [];
  for (let at = 0; at === 0 || at < bytes.length; at += LONGEST_PLAIN_BLOCK) {
    const block = bytes.subarray(at, at + LONGEST_PLAIN_BLOCK);
    const isLast = at + LONGEST_PLAIN_BLOCK >= bytes.length;
    const length = [block.length & 0xff, block.length >> 8];
    blocks.push(Uint8Array.of(Number(isLast), ...length, ...length.map((it) => it ^ 0xff)), block);
  }
  return blocks;
}
