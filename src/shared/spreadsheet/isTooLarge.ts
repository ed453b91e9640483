/** No browser holds a longer text, and a sheet is read as one. */
const LONGEST_TEXT = 2 ** 29 - 24;
const DIRECTORY_END = 0x06054b50;
const DIRECTORY_ENTRY = 0x02014b50;

/**
 * Whether a part of a zip file is, once unpacked, longer than can be read. It asks the file's own directory: trying would
 * take a minute and more memory than the window has.
 */
export function isTooLarge(zip: Uint8Array): boolean {
  const view = new DataView(zip.buffer, zip.byteOffset, zip.byteLength);
  let end = zip.length - 22;
  while (end >= 0 && view.getUint32(end, true) !== DIRECTORY_END) end--;
  if (end < 0) return false;
  let entry = view.getUint32(end + 16, true);
  while (entry + 46 <= end && view.getUint32(entry, true) === DIRECTORY_ENTRY) {
    if (view.getUint32(entry + 24, true) > LONGEST_TEXT) return true;
    // Name, extra fields and comment follow.
    entry += 46 + [28, 30, 32].reduce((length, at) => length + view.getUint16(entry + at, true), 0);
  }
  return false;
}
