import {
  maybeText,
  nonBlankText,
  nonNegativeInteger,
  nonNegativeNumber,
  openRecord,
  strictRecord,
  textOrNull,
} from "../checkKit.ts";
import * as z from "../z.ts";

export const ArtifactStatus = z.enum(["generating", "ready", "error"]);
export type ArtifactStatus = z.infer<typeof ArtifactStatus>;

const turnFile = {
  turnId: nonBlankText,
  fileName: nonBlankText,
  mimeType: textOrNull,
  sizeBytes: nonNegativeNumber.nullable(),
  filePath: textOrNull,
  downloadUrl: textOrNull,
  previewUrl: textOrNull,
  createdAt: nonBlankText,
};

/** A file that a turn generated. */
export const ChatArtifact = strictRecord({
  artifactId: nonBlankText,
  ...turnFile,
  status: ArtifactStatus,
  errorCode: textOrNull,
  errorMessage: textOrNull,
  updatedAt: nonBlankText,
});
export type ChatArtifact = z.infer<typeof ChatArtifact>;

/** A file that the user gave a turn. */
export const ChatInputFile = strictRecord({ inputFileId: nonBlankText, ...turnFile, fileType: textOrNull });
export type ChatInputFile = z.infer<typeof ChatInputFile>;

/** An entry of `turnArtifacts` in the metadata of a finished run or a message. Open, so a whole artifact passes as one. */
export const TurnArtifactRef = openRecord({
  artifactId: z.string(),
  fileName: z.string(),
  filePath: maybeText,
  mimeType: maybeText,
  errorMessage: maybeText,
  downloadUrl: maybeText,
  sizeBytes: z.number().nullish(),
  status: ArtifactStatus.optional(),
});
export type TurnArtifactRef = z.infer<typeof TurnArtifactRef>;

const fileCounts = strictRecord({
  artifactCount: nonNegativeInteger,
  inputFileCount: nonNegativeInteger,
  generatingArtifactCount: nonNegativeInteger,
});

export const ContextStripSummary = fileCounts.extend({ latestArtifactId: textOrNull, latestInputFileId: textOrNull });
export type ContextStripSummary = z.infer<typeof ContextStripSummary>;

/** The files of a session. */
export const ChatContextStrip = strictRecord({
  sessionId: nonBlankText,
  artifacts: z.array(ChatArtifact),
  inputFiles: z.array(ChatInputFile),
  counts: fileCounts,
});
export type ChatContextStrip = z.infer<typeof ChatContextStrip>;
