import { useState } from "react";
import type { FilePreviewStat } from "#shared/files/filePreview.ts";
import { FilePreviewView } from "./FilePreviewView.tsx";
import type { PreviewPositionCache } from "./PreviewPositionCache.ts";

export interface FilePreviewPageProps {
  path: string;
  initialStat?: FilePreviewStat;
  refreshKey?: number;
  isActive?: boolean;
}

export function FilePreviewPage(props: FilePreviewPageProps) {
  return <PositionKeeper key={`${props.path}:${props.refreshKey ?? 0}`} {...props} />;
}

/** All that remains of a file tab in the background: where its reader was. */
function PositionKeeper({ path, initialStat, refreshKey = 0, isActive = true }: FilePreviewPageProps) {
  const [positionsIn] = useState(keepPositionsOfOneVersion);
  const [startingStat, setStartingStat] = useState(refreshKey > 0 ? undefined : initialStat);
  if (!isActive && startingStat) setStartingStat(undefined);
  return isActive && <FilePreviewView path={path} startingStat={startingStat} positionsIn={positionsIn} />;
}

/** A new version gets a new cache, so that not even the last words of the old viewer reach it. */
function keepPositionsOfOneVersion(): (version: string) => PreviewPositionCache {
  let kept: { version: string; positions: PreviewPositionCache } | undefined;
  return (version) => {
    if (kept?.version !== version) kept = { version, positions: new Map() };
    return kept.positions;
  };
}
