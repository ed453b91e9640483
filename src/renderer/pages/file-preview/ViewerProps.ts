import type { FilePreviewStat } from "#shared/files/filePreview.ts";

export type ReadyFileStat = Extract<FilePreviewStat, { status: "ready" }>;

/** A viewer fills its parent, and is built anew when the file changes. */
export interface ViewerProps {
  stat: ReadyFileStat;
}

export function versionOf(stat: FilePreviewStat): string {
  if (stat.status === "not-found") return stat.status;
  return [stat.resolvedPath, stat.modifiedAt, stat.size, stat.renderStrategy].join(":");
}
