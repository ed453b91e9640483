/*
 * Describes what a file preview is told about a file, its text, a page of its CSV rows or a
 * directory. The stat is a schema, so stored or received data can be checked against it; its
 * `status` decides which fields exist, and only "ready" has a `previewUrl`. The text, CSV and
 * directory shapes are plain types without a check at run time.
 */
import { nonNegativeNumber, openRecord, taggedBy, z } from "@korvane/protocol";

/**
 * Stats are stored, so one saved with a strategy that is later removed here would no longer pass
 * the check.
 */
const RenderStrategy = z.enum([
  "executable",
  "image-viewer",
  "html-viewer",
  "markdown-viewer",
  "pdf-viewer",
  "docx-viewer",
  "spreadsheet-viewer",
  "text-viewer",
  "unsupported",
]);
export type RenderStrategy = z.infer<typeof RenderStrategy>;

/** Whether the file tab shows the viewer, or the file is opened with the operating system instead. */
const OpenDisposition = z.enum(["tab", "external"]);
export type OpenDisposition = z.infer<typeof OpenDisposition>;

/** Stored with a file's tab, too. */
export const FilePreviewStat = taggedBy("status", [
  openRecord({
    status: z.literal("ready"),
    resolvedPath: z.string(),
    fileName: z.string(),
    previewUrl: z.string(),
    size: nonNegativeNumber,
    modifiedAt: z.number(),
    /** Lower case, without the dot. */
    ext: z.string(),
    mimeType: z.string(),
    isExecutable: z.boolean(),
    renderStrategy: RenderStrategy,
    openDisposition: OpenDisposition,
  }),
  openRecord({ status: z.literal("not-found"), path: z.string(), fileName: z.string() }),
]);
export type FilePreviewStat = z.infer<typeof FilePreviewStat>;

export interface TextPreviewResult {
  content: string;
  truncated: boolean;
}

export type CsvCell = number | string | null;

/**
 * Rows are keyed by field name, so fields of the same name would share one cell. Take the column
 * order from `fields`: JavaScript lists integer-like keys such as "2024" first.
 */
export interface CsvPage {
  fields: string[];
  rows: Record<string, CsvCell>[];
  totalRows: number;
  page: number;
  pageSize: number;
  totalPages: number;
}

export interface PreviewDirectoryListing {
  entries: { kind: "directory" | "file"; name: string; path: string }[];
  truncated: boolean;
}
