/*
 * Shapes for what a user attaches to a request: a reference with a typed locator, or an attachment
 * with a name and an optional path. Every field goes through `injected`, which adds a description
 * telling the model to leave it alone; the description doesn't change what the field accepts.
 * ReferenceRefPart reuses the fields of ChatReference for message parts.
 */
import { anyFields, keepingRecord, maybeText, nonBlankText, nonNegativeNumber } from "../checkKit.ts";
import * as z from "../z.ts";

export const ReferenceKind = z.enum(["artifact", "input_file", "project_file", "browser_resource", "url", "other"]);
export type ReferenceKind = z.infer<typeof ReferenceKind>;

/**
 * Says how `locator` is to be read, whereas `kind` says what is referred to. The two are checked
 * independently, so ChatReference accepts any pairing of them.
 */
export const ReferenceLocatorType = z.enum([
  "artifactId",
  "inputFileId",
  "filePath",
  "downloadUrl",
  "projectFileDescriptor",
  "browserResourceId",
  "url",
  "opaque",
]);
export type ReferenceLocatorType = z.infer<typeof ReferenceLocatorType>;

// These records are also part of the scheduling tool's input, where the model reads the descriptions.
const injected = <Field extends z.ZodType>(label: string, field: Field) =>
  field.describe(`${label} is client-injected; the model must not set it.`);

/** A file, link or resource that the user attached to a request. */
export const ChatReference = keepingRecord({
  id: injected("Reference id", nonBlankText.nullish()),
  kind: injected("Reference kind", ReferenceKind),
  title: injected("Reference title", nonBlankText),
  locatorType: injected("Reference locator type", ReferenceLocatorType),
  locator: injected("Reference locator", nonBlankText),
  description: injected("Reference description", maybeText),
  fileName: injected("Reference file name", maybeText),
  filePath: injected("Reference file path", maybeText),
  mimeType: injected("Reference MIME type", maybeText),
  sizeBytes: injected("Reference file size", nonNegativeNumber.nullish()),
  previewUrl: injected("Reference preview URL", maybeText),
  sourceSessionId: injected("Reference source session id", maybeText),
  sourceTurnId: injected("Reference source turn id", maybeText),
  metadata: injected("Reference metadata", anyFields.nullish()),
});
export type ChatReference = z.infer<typeof ChatReference>;

/**
 * Only `name` is required. The other fields may be left out but not sent as null, unlike `id` and
 * `sizeBytes` of ChatReference, which accept both.
 */
export const ChatAttachment = keepingRecord({
  id: injected("Attachment id", nonBlankText.optional()),
  name: injected("Attachment name", nonBlankText),
  path: injected("Attachment path", nonBlankText.optional()),
  fileType: injected(
    "Attachment file type",
    z.enum(["pdf", "csv", "xlsx", "docx", "txt", "image", "other"]).optional(),
  ),
  mimeType: injected("Attachment MIME type", nonBlankText.optional()),
  sizeBytes: injected("Attachment size", nonNegativeNumber.optional()),
});
export type ChatAttachment = z.infer<typeof ChatAttachment>;
