/*
 * Turns each output file into a media tile or a file card, in the order given. A picture or video
 * without a path gets a card as well, since a tile needs one to load and open. Each card asks the
 * runtime whether its file is executable, and a yes replaces the description from the caller.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { useGetLocalFileInfo } from "../../../runtime/ChatProvider.tsx";
import type { LiveArtifact } from "../../../runtime/state/ChatRuntimeState.ts";
import { ArtifactMediaTile } from "./ArtifactMediaTile.tsx";
import { pathOf, type ShownArtifacts, viewOf } from "./artifactOrder.ts";
import { FileCard } from "./FileCard.tsx";

/** Tiles for the pictures and videos that are ready, cards for all else. They go into a row that wraps. */
export function ArtifactCards({ artifacts, onOpenFile, describe }: ShownArtifacts) {
  return artifacts.map((artifact) => {
    const { artifactId, fileName, mimeType } = artifact;
    const [view, path] = [viewOf(artifact), pathOf(artifact)];
    // Past this test `view` is "image" or "video" and `path` is a non-empty string, as the tile's
    // props demand.
    if (view === "file" || !path)
      return (
        <ArtifactFileCard
          key={artifactId}
          artifact={artifact}
          onOpenFile={onOpenFile}
          description={describe?.(artifact)}
        />
      );
    return (
      <ArtifactMediaTile
        key={artifactId}
        kind={view}
        fileName={fileName}
        mimeType={mimeType}
        path={path}
        onOpenFile={onOpenFile}
      />
    );
  });
}

function ArtifactFileCard({
  artifact,
  description,
  onOpenFile,
}: {
  artifact: LiveArtifact;
  description?: string;
  onOpenFile?: (path: string) => void;
}) {
  const { t } = useTranslation("chat");
  const path = pathOf(artifact);
  const isExecutable = useIsExecutableFile(path);
  return (
    <FileCard
      fileName={artifact.fileName}
      mimeType={artifact.mimeType}
      path={path}
      description={isExecutable ? t("artifact.executable") : description}
      onOpenFile={onOpenFile}
      className="grow basis-60"
    />
  );
}

function useIsExecutableFile(path: string | undefined): boolean {
  const getLocalFileInfo = useGetLocalFileInfo();
  // Holds the path that was found executable, not a flag: when the path changes from A to B, an
  // answer about A doesn't mark B.
  const [executablePath, setExecutablePath] = useState<string>();
  useEffect(() => {
    if (!path) return;
    // Where the runtime offers no such lookup, the optional call skips the whole chain, `then`
    // included.
    getLocalFileInfo?.(path).then(
      ({ isExecutable }) => isExecutable && setExecutablePath(path),
      // The card just goes without the mark; opening the file says what is wrong with it.
      () => {},
    );
  }, [path, getLocalFileInfo]);
  // Before an answer both may be undefined, and without the first test they would count as equal.
  return path !== undefined && path === executablePath;
}
