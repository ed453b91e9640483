/*
 * Arranges output files in two ways that share one lookup of the file type. For a preview they are
 * ordered by how they can be shown: images, videos, then the rest. For a searchable list they are
 * filtered by name and grouped by type, whether they are ready or not.
 */
import type { FileTypeGroup } from "../../../../files/fileTypeTable.ts";
import { lookupFileType } from "../../../../files/lookupFileType.ts";
import type { LiveArtifact } from "../../../runtime/state/ChatRuntimeState.ts";

/** Output files, and what their cards do and say. */
export interface ShownArtifacts {
  artifacts: readonly LiveArtifact[];
  onOpenFile?: (path: string) => void;
  /** A card's second line, in place of the extension. */
  describe?: (artifact: LiveArtifact) => string;
}

const VIEW_ORDER = ["image", "video", "file"] as const;
/**
 * `groupArtifactsByType` walks this list, so a new group must be added here for its files to
 * appear; the type doesn't enforce it.
 */
const ARTIFACT_GROUP_ORDER: FileTypeGroup[] = [
  "image",
  "video",
  "document",
  "spreadsheet",
  "presentation",
  "code",
  "archive",
  "audio",
  "other",
];

/** None until the file is ready. */
export function pathOf({ status, filePath }: LiveArtifact): string | undefined {
  return status === "ready" && filePath ? filePath : undefined;
}

/**
 * An image or video that has no path yet counts as a "file", though `groupOf` already gives its
 * real group.
 */
export function viewOf(artifact: LiveArtifact): (typeof VIEW_ORDER)[number] {
  const group = groupOf(artifact);
  return pathOf(artifact) && (group === "image" || group === "video") ? group : "file";
}

export function sortArtifactsForPreview(artifacts: readonly LiveArtifact[]): LiveArtifact[] {
  // One pass per view keeps the given order within each: b.pdf, a.png, c.png become a.png, c.png,
  // b.pdf once all are ready.
  return VIEW_ORDER.flatMap((view) => artifacts.filter((artifact) => viewOf(artifact) === view));
}

export function groupArtifactsByType(
  artifacts: readonly LiveArtifact[],
  query: string,
): [FileTypeGroup, LiveArtifact[]][] {
  const wanted = query.trim().toLowerCase();
  // A blank query becomes an empty string, which every name includes, so nothing is filtered out.
  const found = artifacts.filter(({ fileName }) => fileName.toLowerCase().includes(wanted));
  return ARTIFACT_GROUP_ORDER.map((group): [FileTypeGroup, LiveArtifact[]] => [
    group,
    found.filter((artifact) => groupOf(artifact) === group),
  ]).filter(([, members]) => members.length > 0);
}

function groupOf({ fileName, mimeType }: LiveArtifact): FileTypeGroup {
  return lookupFileType(fileName, mimeType).group;
}
