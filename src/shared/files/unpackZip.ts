import { sumBy } from "es-toolkit";
import JSZip from "jszip";
import { UnreadableFileError } from "./unreadable.ts";

/** Of all parts together. No browser holds a longer text, and a part is read as one. */
const LONGEST_TEXT = 2 ** 29 - 24;

/** The parts of an office file by their names, without its pictures. */
export async function unpackZip(zip: Uint8Array<ArrayBuffer>): Promise<Map<string, Uint8Array>> {
  const { files } = await JSZip.loadAsync(zip);
  const parts = Object.values(files).filter(({ dir, name }) => !dir && !name.includes("/media/"));
  // The library's types don't say so. Unpacking it would take a minute and more memory than the window has.
  const sizeOf = (file: object) => Object(file)._data.uncompressedSize ?? 0;
  if (sumBy(parts, sizeOf) > LONGEST_TEXT) throw new UnreadableFileError("tooLarge");
  // What is left of a damaged part would pass for all that was in it.
  await JSZip.loadAsync(zip, { checkCRC32: true });
  return new Map(await Promise.all(parts.map(async (part) => [part.name, await part.async("uint8array")] as const)));
}
