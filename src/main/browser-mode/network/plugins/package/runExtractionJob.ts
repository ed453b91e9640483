import { closeSync, constants, fsyncSync, mkdirSync, openSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type Entry, fromBufferPromise, type ZipFile } from "yauzl";
import { isPortableFileName } from "../isPortableFileName.ts";

export interface ExtractionJob {
  archive: Uint8Array;
  /** Empty. */
  destinationDir: string;
}

export interface ExtractionAnswer {
  status: "done" | "error";
}

// A small archive can unpack to more than any disk holds.
const MAX_UNPACKED_BYTES = 1024 ** 3;
const MAX_ENTRIES = 50_000;

/** What the extraction worker does. It writes files and folders only, and none outside its destination. */
export async function runExtractionJob({ archive, destinationDir }: ExtractionJob): Promise<ExtractionAnswer> {
  try {
    const zip = await fromBufferPromise(Buffer.from(archive.buffer, archive.byteOffset, archive.length));
    if (zip.entryCount > MAX_ENTRIES) throw new Error("Too many entries");
    let unpackedBytes = 0;
    for await (const entry of zip.eachEntry()) {
      // The reader holds each entry to the size that it states.
      unpackedBytes += entry.uncompressedSize;
      if (unpackedBytes > MAX_UNPACKED_BYTES) throw new Error("Too large");
      const path = join(destinationDir, ...namesOf(entry));
      if (entry.fileName.endsWith("/")) mkdirSync(path, { recursive: true });
      else await writeEntry(zip, entry, path);
    }
    return { status: "done" };
  } catch {
    return { status: "error" };
  }
}

function namesOf({ fileName, externalFileAttributes }: Entry): string[] {
  const type = (externalFileAttributes >>> 16) & constants.S_IFMT;
  if (![0, constants.S_IFREG, constants.S_IFDIR].includes(type)) throw new Error("Neither a file nor a folder");
  const names = fileName.split("/").filter((name) => name !== "" && name !== ".");
  if (!names.every(isPortableFileName)) throw new Error("Unsafe name");
  return names;
}

/** Blocking calls: the thread has nothing else to do, and so none is under way when it is ended. */
async function writeEntry(zip: ZipFile, entry: Entry, path: string): Promise<void> {
  mkdirSync(dirname(path), { recursive: true });
  const file = openSync(path, "w");
  try {
    for await (const chunk of await zip.openReadStreamPromise(entry)) writeFileSync(file, chunk);
    // The entry counts as complete from now on, also after a power cut.
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
