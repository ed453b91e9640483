/**
 * One matched project file; its MIME type may be null.
 */
export interface ProjectFileMatch {
  fileName: string;
  filePath: string;
  mimeType: string | null;
}
