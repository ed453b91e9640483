/*
 * Checks how extension and MIME type together decide a file's type and media kind, and that the
 * extension registry refuses duplicates.
 */
import { expect, test } from "vitest";
import { buildFileExtensionRegistry, lookupFileType, mediaKindOf } from "./lookupFileType.ts";

// A known extension beats the MIME type, so "scan.tiff" gets no preview despite "image/png". A
// MIME type yields only a group: "draft." with "text/csv" is labelled "spreadsheet", not "csv".
// "talk.key" is the exception, where the MIME type overrules the extension's row.
test.each([
  ["Report.PDF", "image/png", "document", "pdf", undefined],
  [".env", null, "code", "configuration", undefined],
  ["Makefile", null, "other", "other", undefined],
  ["pdf", null, "other", "other", undefined],
  ["draft.", "text/csv", "spreadsheet", "spreadsheet", undefined],
  [
    "book",
    "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
    "spreadsheet",
    "spreadsheet",
    undefined,
  ],
  ["talk.key", "application/x-iwork-Keynote-sffkey", "presentation", "presentation", undefined],
  ["server.key", null, "other", "encrypted", undefined],
  ["photo.PNG", null, "image", "image", "image"],
  ["scan.tiff", "image/png", "image", "image", undefined],
  ["photo.unknown", "IMAGE/PNG", "image", "image", "image"],
  ["scan.unknown", "image/tiff", "image", "image", undefined],
  ["clip.mp4", null, "video", "video", "video"],
])("%s of type %s is a %s file", (fileName, mimeType, group, labelKey, mediaKind) => {
  const type = lookupFileType(fileName, mimeType);
  expect([type.group, type.labelKey, mediaKindOf(type)]).toEqual([group, labelKey, mediaKind]);
});

test("an extension can belong to one row only", () => {
  // "TS" clashes with "ts" because extensions are lower-cased before they are registered.
  const row = { group: "code", labelKey: "code" } as const;
  expect(() =>
    buildFileExtensionRegistry([
      { ...row, extensions: "js ts" },
      { ...row, extensions: "TS" },
    ]),
  ).toThrow('Duplicate file extension registration: "ts"');
});
