/*
 * Turns session artifacts, input files and project matches into one shape, so that the picker can
 * treat them alike. The locator and its type say how the file is found again.
 */
import type { ChatReference } from "@korvane/protocol";
import type { ProjectFileMatch } from "#shared/files/ProjectFileMatch.ts";
import type { SessionContextStrip } from "../../../runtime/transport/normalizeListings.ts";

/** A file that "@" can name. */
export interface FileReferenceItem extends Pick<ChatReference, "title" | "kind" | "locatorType" | "locator"> {
  referenceId: string;
  mimeType: string | null;
}

/** What the agent has made in a session, then what it was given. */
export function buildFileReferenceItems(strip: SessionContextStrip | null | undefined): FileReferenceItem[] {
  // A missing strip or list counts as empty, so the result is always an array.
  const artifacts = (strip?.artifacts ?? []).map(
    ({ artifactId, fileName, mimeType }): FileReferenceItem => ({
      referenceId: `artifact:${artifactId}`,
      title: fileName,
      kind: "artifact",
      locatorType: "artifactId",
      locator: artifactId,
      mimeType,
    }),
  );
  const inputFiles = (strip?.inputFiles ?? []).map(
    ({ inputFileId, fileName, mimeType }): FileReferenceItem => ({
      referenceId: `input:${inputFileId}`,
      title: fileName,
      kind: "input_file",
      locatorType: "inputFileId",
      locator: inputFileId,
      mimeType,
    }),
  );
  return [...artifacts, ...inputFiles];
}

/**
 * Only the last extension goes: "report.final.pdf" gives "report.final". Files of one name in two
 * folders get the same referenceId, and only the locator, their path, tells them apart.
 */
export function projectFileReference({ fileName, filePath, mimeType }: ProjectFileMatch): FileReferenceItem {
  // ".env" is all extension.
  const referenceId = fileName.replace(/\.[^.]*$/, "").trim() || fileName;
  return { referenceId, title: fileName, kind: "project_file", locatorType: "filePath", locator: filePath, mimeType };
}

/**
 * Either sign is enough, so a file without a MIME type is judged by its ending, in capitals or
 * not: "PHOTO.JPG" is an image.
 */
export function isImageReference({ title, mimeType }: FileReferenceItem): boolean {
  return Boolean(mimeType?.startsWith("image/")) || /\.(png|jpe?g|gif|webp|svg)$/i.test(title);
}
