export type RenderStrategy =
  | "executable"
  | "image-viewer"
  | "html-viewer"
  | "markdown-viewer"
  | "pdf-viewer"
  | "docx-viewer"
  | "spreadsheet-viewer"
  | "text-viewer"
  | "unsupported";

/** Whether the file tab shows the viewer, or the file is opened with the operating system instead. */
export type OpenDisposition = "tab" | "external";

export type FilePreviewStat =
  | {
      status: "ready";
      resolvedPath: string;
      fileName: string;
      previewUrl: string;
      size: number;
      modifiedAt: number;
      /** Lower case, without the dot. */
      ext: string;
      mimeType: string;
      isExecutable: boolean;
      renderStrategy: RenderStrategy;
      openDisposition: OpenDisposition;
    }
  | { status: "not-found"; path: string; fileName: string };

export interface PreviewText {
  content: string;
  truncated: boolean;
}

export type CsvCell = number | string | null;

export interface CsvPage {
  fields: string[];
  rows: Record<string, CsvCell>[];
  totalRows: number;
  page: number;
  pageSize: number;
  totalPages: number;
}

export interface DirectoryListing {
  entries: { kind: "directory" | "file"; name: string; path: string }[];
  truncated: boolean;
}
