/*
 * Types the requests by which a page opens, picks, lists, previews and saves files. There are no
 * events here: each exchange starts with the page.
 */
import type { CsvPage, FilePreviewStat, PreviewDirectoryListing, TextPreviewResult } from "../files/filePreview.ts";
import type { ProjectFileMatch } from "../files/ProjectFileMatch.ts";
import type { Request } from "./channelKinds.ts";

/**
 * An empty text from opening a file means success, so a plain truth test on it reads the wrong way
 * round. Picking several files answers with an array, picking one with a path or null. The
 * notebook request has the answer type never: no value can come back from it.
 */
export interface FileChannels {
  /** Answers "" when the file was opened, else a text that says why not. */
  "shell:open-file": Request<[path: string], string>;
  "shell:show-item": Request<[path: string]>;
  "shell:open-external": Request<[url: string]>;
  "dialog:pick-file": Request<[], string | null>;
  "dialog:pick-files": Request<[], string[]>;
  "dialog:pick-directory": Request<[], string | null>;
  "file:save-temp-image": Request<[bytes: Uint8Array | ArrayBuffer, fileName: string], string>;
  "file:list-project-files": Request<[projectFolder: string, query: string], ProjectFileMatch[]>;
  "file-preview:stat": Request<[path: string], FilePreviewStat>;
  "file-preview:read-text": Request<[path: string], TextPreviewResult>;
  "file-preview:read-csv-page": Request<[path: string, paging?: { page?: number; pageSize?: number }], CsvPage>;
  "file-preview:read-ipynb": Request<[path: string], never>;
  "file-preview:list-directory": Request<[path: string], PreviewDirectoryListing>;
  "file-preview:copy-image": Request<[path: string]>;
  /** Answers false when the user cancelled. */
  "file-preview:save-as": Request<[path: string], boolean>;
}
