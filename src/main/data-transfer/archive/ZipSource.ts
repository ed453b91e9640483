/*
 * Reads zip entries from a descriptor that is already open. yauzl parses the directory and the
 * headers through OpenFileReader, while contentOf either unpacks an entry in one go or hands it to
 * yauzl's stream, which draws on piecesOf. Both routes end in readExactly, which states a position
 * for each read, so they don't depend on the descriptor's current offset.
 */
import { readSync } from "node:fs";
import { Readable } from "node:stream";
import { inflateRawSync } from "node:zlib";
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader, type ZipFile } from "yauzl";

const DEFLATED = 8;
const MAX_BYTES_AT_ONCE = 16 * 1024 ** 2;
const PIECE_BYTES = 1024 ** 2;

/** A zip file that is read in blocking calls: for thousands of small entries that takes a tenth of the time. */
export class ZipSource {
  private constructor(
    private readonly file: number,
    private readonly zip: ZipFile,
  ) {}

  /** The file stays the caller's to close. */
  static async open(file: number, sizeBytes: number): Promise<ZipSource> {
    // Strict names make yauzl refuse a backslash in a name instead of turning it into a slash.
    const options = { strictFileNames: true, autoClose: false };
    return new ZipSource(file, await fromRandomAccessReaderPromise(new OpenFileReader(file), sizeBytes, options));
  }

  entries(): AsyncIterable<Entry> {
    return this.zip.eachEntry();
  }

  /** Fails unless the entry has the size that it states. */
  async *contentOf(entry: Entry): AsyncGenerator<Buffer> {
    const { compressedSize, uncompressedSize, compressionMethod } = entry;
    // Both sizes count because each becomes a buffer in memory: an entry that packs 17 MiB into 20
    // KiB is streamed.
    const isSmall = Math.max(compressedSize, uncompressedSize) <= MAX_BYTES_AT_ONCE;
    if (!isSmall || compressionMethod !== DEFLATED || entry.isEncrypted()) {
      yield* await this.zip.openReadStreamPromise(entry);
      return;
    }
    // The local header has name and extra lengths of its own, so the directory alone doesn't tell
    // where the data starts.
    const { fileDataStart } = await this.zip.readLocalFileHeaderPromise(entry, { minimal: true });
    const packed = Buffer.allocUnsafe(compressedSize);
    readExactly(this.file, packed, fileDataStart);
    // Inflating throws as soon as the output passes the stated size. Node wants a limit of at
    // least 1, so for a stated size of 0 a single byte gets through here and fails the comparison
    // below.
    const content = inflateRawSync(packed, { maxOutputLength: Math.max(uncompressedSize, 1) });
    if (content.length !== uncompressedSize) throw new Error("The entry has another size than it states");
    yield content;
  }
}

class OpenFileReader extends RandomAccessReader {
  constructor(private readonly file: number) {
    super();
  }

  override read(...[buffer, offset, length, position, done]: Parameters<RandomAccessReader["read"]>): void {
    let failure: Error | null = null;
    try {
      readExactly(this.file, buffer.subarray(offset, offset + length), position);
    } catch (error) {
      failure = error as Error;
    }
    // Called outside the try, so that an error thrown by the callback isn't caught and reported
    // through a second call.
    done(failure);
  }

  override _readStreamForRange(start: number, end: number): Readable {
    // The built-in one closes the file with itself.
    return Readable.from(piecesOf(this.file, start, end));
  }
}

function* piecesOf(file: number, start: number, end: number): Generator<Buffer> {
  // The end is exclusive: a range of 2.5 MiB gives pieces of 1, 1 and 0.5 MiB.
  for (let position = start; position < end; position += PIECE_BYTES) {
    const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, end - position));
    readExactly(file, piece, position);
    yield piece;
  }
}

/**
 * Fills the whole buffer or throws, which is why callers may allocate it without clearing it.
 */
function readExactly(file: number, buffer: Buffer, position: number): void {
  const length = readSync(file, buffer, 0, buffer.length, position);
  if (length < buffer.length) throw new Error("The file ends too early");
}
