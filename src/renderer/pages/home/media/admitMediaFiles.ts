/*
 * Decides whether offered files may join a field's list, as a whole batch or not at all. The
 * checks run in a fixed order, from path over format and size to count, and the first that fails
 * gives the message. Preview addresses are created after the last check, so a refusal leaves none
 * to release.
 */
import { uniqBy } from "es-toolkit";
import { fileExtensionOf } from "../../../files/fileNames.ts";
import { translate } from "../../../i18n/i18n.ts";
import type { MediaFileValue } from "../templates/catalogRecords.ts";
import type { MediaUploadRule } from "../templates/templateFileRecords.ts";

export const MEGABYTE = 1024 * 1024;

const FILE_TYPES: Record<string, string> = {
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  webp: "image/webp",
  mp4: "video/mp4",
  mov: "video/quicktime",
};

/** The list with the new files behind it, or why none of them is taken. Their preview addresses are the caller's to release. */
export function admitMediaFiles(
  current: readonly MediaFileValue[],
  offered: readonly { file: File; path: string }[],
  { extensions, maxBytes, maxFiles }: MediaUploadRule,
): { files: MediaFileValue[] } | { error: string } {
  if (offered.some(({ path }) => !path)) return { error: translate("mediaUploadPathError") };
  // Drops repeats within the batch and files already listed, before counting: three held and two
  // offered, one of them known, make four.
  const fresh = uniqBy(offered, ({ path }) => path).filter(({ path }) => !current.some((held) => held.path === path));
  if (!fresh.every(({ file }) => hasFormat(file, extensions))) {
    return { error: translate("mediaUploadFormat", { formats: extensions.join(" / ") }) };
  }
  if (fresh.some(({ file }) => file.size > maxBytes)) {
    return { error: translate("mediaUploadSize", { size: maxBytes / MEGABYTE }) };
  }
  if (current.length + fresh.length > maxFiles)
    return { error: translate("mediaUploadCountError", { count: maxFiles }) };
  const added = fresh.map(({ file, path }) => ({
    name: file.name,
    path,
    size: file.size,
    previewUrl: URL.createObjectURL(file),
  }));
  return { files: [...current, ...added] };
}

function hasFormat({ name, type }: File, extensions: readonly string[]): boolean {
  const extension = fileExtensionOf(name) ?? "";
  // Browsers leave `type` empty for formats they don't know, so then the extension alone decides.
  return extensions.includes(extension) && (!type || type === FILE_TYPES[extension]);
}
