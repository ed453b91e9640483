/*
 * Stats the file at its path and picks what the tab shows: a failure, a loading state, a 404
 * panel, a hand-over to the system, or the header above a viewer. The starting stat stands in
 * until an answer is there. The version made from the stat serves as the viewer's key and selects
 * its reading positions, so a changed file gets a newly mounted viewer.
 */
import { Suspense, useEffect, useId, useState } from "react";
import type { FilePreviewStat } from "#shared/files/filePreview.ts";
import { useAgentPauses } from "../../files/useAgentPauses.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { FilePreviewViewer } from "./FilePreviewViewer.tsx";
import { HandOverToSystem } from "./HandOverToSystem.tsx";
import { FilePreviewHeader } from "./header/FilePreviewHeader.tsx";
import { OpeningPreview } from "./OpeningPreview.tsx";
import { type PreviewPositionCache, PreviewPositionContext } from "./PreviewPositionCache.ts";
import { useAnswer } from "./useAnswer.ts";
import { versionOf } from "./ViewerProps.ts";

interface FilePreviewViewProps {
  path: string;
  /** Shown until the file has been looked at again. */
  startingStat: FilePreviewStat | undefined;
  /** Of the file when somebody last followed a link to it. */
  openedVersion: string | undefined;
  positionsIn(version: string, visit: string): PreviewPositionCache;
}

const statFile = (path: string) => window.filePreviewAPI.stat(path);

export function FilePreviewView({ path, startingStat, openedVersion, positionsIn }: FilePreviewViewProps) {
  const agentPauses = useAgentPauses(({ count }) => count);
  // The two counts are added before the string is built: 2 pauses and 1 return give "3 " and the
  // opened version. A change in any of the three gives useAnswer a new last argument.
  const answer = useAnswer(statFile, path, `${agentPauses + useReturns()} ${openedVersion}`);
  // Stays the same while this component is mounted. positionsIn therefore keeps the positions when
  // the file changes under a reader, but after a remount only if the version is still the same.
  const visit = useId();
  if (answer.state === "failed") return <FilePreviewFailure path={path} reason="notInspected" />;
  const stat = answer.state === "answered" ? answer.value : startingStat;
  if (!stat) return <OpeningPreview />;

  const version = versionOf(stat);
  // Runs for a missing file too, whose version is "not-found". The visit is unchanged, so the
  // positions are still there when the file comes back.
  const positions = positionsIn(version, visit);
  if (stat.status === "not-found") return <FileNotFound />;
  if (stat.openDisposition === "external" || stat.renderStrategy === "unsupported")
    return <HandOverToSystem path={path} />;
  return (
    <div className="flex h-full flex-col">
      <FilePreviewHeader stat={stat} />
      <div key={version} data-slot="file-viewer" className="min-h-0 flex-1">
        <PreviewPositionContext value={positions}>
          <Suspense fallback={<OpeningPreview />}>
            <FilePreviewViewer stat={stat} />
          </Suspense>
        </PreviewPositionContext>
      </div>
    </div>
  );
}

/** How often the user has come back from another program, which may have changed the file. */
function useReturns(): number {
  const [returns, setReturns] = useState(0);
  // The updater form lets one listener, added on mount, count on from the latest value.
  useEffect(() => {
    const countReturn = () => setReturns((count) => count + 1);
    window.addEventListener("focus", countReturn);
    return () => window.removeEventListener("focus", countReturn);
  }, []);
  return returns;
}

function FileNotFound() {
  const { t } = useTranslation("common");
  return (
    <div className="flex h-full flex-col items-center justify-center">
      <p className="font-semibold text-3xl text-gray-500">404</p>
      <StatusPanel
        className="pt-2"
        title={t("fileNotFound")}
        description={t("thisTabStillPointsToAFileResourceButTheCurrentPathIsNoLongerAvailable")}
      />
    </div>
  );
}
