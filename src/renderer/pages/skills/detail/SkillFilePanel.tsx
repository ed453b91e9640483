/*
 * Shows one file of a skill: as a document if its path is of a kind that is previewed as text, and
 * otherwise as a card with its name, type and place. Each way has its own component with its own
 * request, so a file that can't be previewed is only asked for its facts, not for its text.
 */
import { lookupFileType } from "../../../files/lookupFileType.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Fact } from "../../../ui-kit/display/Fact.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { skillErrorMessage } from "../service/skillActions.ts";
import type { SkillFileEntry } from "./SkillDetailItem.ts";
import { SkillDocumentPanel } from "./SkillDocumentPanel.tsx";
import {
  extensionOfPath,
  isPreviewedAsText,
  showInFolder,
  skillFileTypeLabel,
  useSkillFileStat,
  useSkillFileText,
} from "./skillFiles.ts";

interface FileProps {
  file: SkillFileEntry;
}

export function SkillFilePanel({ file }: FileProps) {
  return isPreviewedAsText(file.absolutePath) ? <TextFilePanel file={file} /> : <UnsupportedFilePanel file={file} />;
}

function TextFilePanel({ file }: FileProps) {
  const { t } = useTranslation("skills");
  const { data, error, refetch } = useSkillFileText(file.absolutePath);
  // Comes before the check for data, so a failed read is told even if an earlier text is still
  // known.
  if (error) {
    return (
      <FailedState className="h-full" title={file.label} description={skillErrorMessage(error)} onRetry={refetch} />
    );
  }
  // Tests the answer, not its text: an empty file has an answer with empty content and is shown as
  // an empty document.
  if (!data) return <LoadingState className="h-full" text={t("loadingFileContent")} />;
  return <SkillDocumentPanel fileName={file.label} content={data.content} truncated={data.truncated} />;
}

function UnsupportedFilePanel({ file }: FileProps) {
  const { t } = useTranslation("skills");
  // Loading and failure are shown inside the card, not in its place: the name, the path and the
  // folder button work from the tree's entry meanwhile.
  const { data, error, isLoading } = useSkillFileStat(file.absolutePath);
  // An answer with any other status counts as none, and the values below fall back to the tree's
  // entry.
  const stat = data?.status === "ready" ? data : undefined;
  const fileName = stat?.fileName ?? file.label;
  // The resolved path, once known, is both the one shown and the one that the folder button opens.
  const path = stat?.resolvedPath ?? file.absolutePath;
  // Without a MIME type the icon goes by the name alone, so it may change when the answer comes.
  const { Icon } = lookupFileType(fileName, stat?.mimeType);
  return (
    <>
      <h1 className="wrap-anywhere mb-4 font-semibold text-xl">{fileName}</h1>
      <div className="space-y-4 rounded-lg border border-border p-4">
        <StatusPanel
          icon={<Icon />}
          title={t("directPreviewNotSupported")}
          description={t("fileCannotBePreviewedHere")}
        />
        {isLoading && <LoadingState className="py-0" text={t("loadingFileInfo")} />}
        {error && <p className="text-destructive">{skillErrorMessage(error)}</p>}
        <dl className="space-y-3">
          <Fact name={t("fileName")}>{fileName}</Fact>
          <Fact name={t("fileType")}>
            {skillFileTypeLabel(stat?.ext ?? extensionOfPath(path), stat?.mimeType) ?? t("unknown")}
          </Fact>
          <Fact name={t("localPath")}>
            <span className="font-mono text-xs">{path}</span>
          </Fact>
        </dl>
        <Button variant="outline" size="sm" onClick={() => showInFolder(path)}>
          {t("openContainingFolder")}
        </Button>
      </div>
    </>
  );
}
