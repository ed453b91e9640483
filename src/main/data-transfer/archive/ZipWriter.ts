import { constants, crc32, deflateRawSync } from "node:zlib";
import type { BackupLimits } from "./backupManifest.ts";

const ZIP64_VERSION = 45;
/** Names in UTF-8, and each entry's sizes behind its bytes. */
const FLAGS = 0x0808;
const DEFLATED = 8;
const REGULAR_FILE = 0o100600 * 0x10000;
/** "See the 64-bit field." */
const ELSEWHERE = 0xffffffff;
/** Midnight on 1 January 1980, the format's first moment. The manifest tells when a backup was made. */
const [TIME, DATE] = [0, 0x21];

/**
 * Writes a zip64 file front to back, in blocking calls. A library that goes through streams and the thread pool takes
 * six times as long for the thousands of small files that an agent's home has.
 */
export class ZipWriter {
  /** A line for each entry. */
  private readonly directory: Buffer[] = [];
  private offset = 0;
  private contentBytes = 0;

  constructor(
    private readonly output: (bytes: Buffer) => void,
    private readonly limits: Pick<BackupLimits, "maxTotalRatio" | "freelyPackedBytes">,
  ) {}

  /**
   * Packs the content chunk by chunk, so that a file of any size fits into the memory. Chunks that would take the whole
   * beyond the ratio that a reader accepts are stored as they are.
   */
  add(name: string, chunks: Iterable<Uint8Array>): void {
    const nameBytes = Buffer.from(name);
    const start = this.offset;
    this.write(fields([0x04034b50, 4], ...entryFields(0, nameBytes, 20)), nameBytes);
    this.write(fields([1, 2], [16, 2], [0, 8], [0, 8]));

    const dataStart = this.offset;
    let [bytes, checksum] = [0, 0];
    for (const chunk of chunks) {
      bytes += chunk.length;
      checksum = crc32(chunk, checksum);
      this.contentBytes += chunk.length;
      const { maxTotalRatio, freelyPackedBytes } = this.limits;
      const isTooDense = this.contentBytes > this.offset * maxTotalRatio + freelyPackedBytes;
      const level = isTooDense ? constants.Z_NO_COMPRESSION : constants.Z_BEST_SPEED;
      // Ends at a whole byte without ending the stream, so that the next one can follow.
      this.write(deflateRawSync(chunk, { level, finishFlush: constants.Z_FULL_FLUSH }));
    }
    this.write(deflateRawSync(""));
    const packedBytes = this.offset - dataStart;
    this.write(fields([0x08074b50, 4], [checksum, 4], [packedBytes, 8], [bytes, 8]));

    const line = [
      fields([0x02014b50, 4], [ZIP64_VERSION, 2], ...entryFields(checksum, nameBytes, 28)),
      fields([0, 2], [0, 2], [0, 2], [REGULAR_FILE, 4], [ELSEWHERE, 4]),
      nameBytes,
      fields([1, 2], [24, 2], [bytes, 8], [packedBytes, 8], [start, 8]),
    ];
    this.directory.push(Buffer.concat(line));
  }

  end(): void {
    const start = this.offset;
    const count = this.directory.length;
    this.write(Buffer.concat(this.directory));
    const end = this.offset;
    const [size, version] = [end - start, ZIP64_VERSION];
    this.write(
      fields(
        [0x06064b50, 4],
        [44, 8],
        [version, 2],
        [version, 2],
        [0, 4],
        [0, 4],
        [count, 8],
        [count, 8],
        [size, 8],
        [start, 8],
      ),
      fields([0x07064b50, 4], [0, 4], [end, 8], [1, 4]),
      fields([0x06054b50, 4], [0, 4], [0xffff, 2], [0xffff, 2], [ELSEWHERE, 4], [ELSEWHERE, 4], [0, 2]),
    );
  }

  private write(...pieces: Buffer[]): void {
    for (const piece of pieces) {
      this.output(piece);
      this.offset += piece.length;
    }
  }
}

type Field = [value: number, size: 2 | 4 | 8];

/** What an entry's own header and its line in the directory have in common. */
function entryFields(checksum: number, name: Buffer, extraLength: number): Field[] {
  return [
    [ZIP64_VERSION, 2],
    [FLAGS, 2],
    [DEFLATED, 2],
    [TIME, 2],
    [DATE, 2],
    [checksum, 4],
    [ELSEWHERE, 4],
    [ELSEWHERE, 4],
    [name.length, 2],
    [extraLength, 2],
  ];
}

function fields(...values: Field[]): Buffer {
  const buffer = Buffer.alloc(values.reduce((total, [, size]) => total + size, 0));
  let offset = 0;
  for (const [value, size] of values) {
    if (size === 8) buffer.writeBigUInt64LE(BigInt(value), offset);
    else buffer.writeUIntLE(value, offset, size);
    offset += size;
  }
  return buffer;
}
