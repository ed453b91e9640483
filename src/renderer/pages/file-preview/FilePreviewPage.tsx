import { useState } from "react";
import type { FilePreviewStat } from "#shared/files/filePreview.ts";
import { FilePreviewView } from "./FilePreviewView.tsx";
import type { PreviewPositionCache } from "./PreviewPositionCache.ts";
import { versionOf } from "./ViewerProps.ts";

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
  const openedVersion = initialStat && versionOf(initialStat);
  return isActive && <FilePreviewView {...{ path, startingStat, openedVersion, positionsIn }} />;
}

/** Who comes back to a new version begins at its top. Who was reading as the file changed reads on. */
function keepPositionsOfOneVersion(): (version: string, visit: string) => PreviewPositionCache {
  let kept: { version: string; visit: string; positions: PreviewPositionCache } | undefined;
  return (version, visit) => {
    const readsOn = kept?.version === version || kept?.visit === visit;
    kept = { version, visit, positions: (readsOn && kept?.positions) || new Map() };
    return kept.positions;
  };
}
