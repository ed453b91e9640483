import { type ComponentType, lazy } from "react";
import type { RenderStrategy } from "#shared/files/filePreview.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "./FilePreviewErrorState.tsx";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import type { ViewerProps } from "./ViewerProps.ts";

/** Each is loaded when it is first used. */
const VIEWERS: Partial<Record<RenderStrategy, ComponentType<ViewerProps>>> = {
  executable: ExecutableFile,
  "markdown-viewer": lazy(async () => ({ default: (await import("./markdown/MarkdownViewer.tsx")).MarkdownViewer })),
  "text-viewer": lazy(async () => ({ default: (await import("./text/TextCodeViewer.tsx")).TextCodeViewer })),
};

export function FilePreviewViewer({ stat }: ViewerProps) {
  const Viewer = VIEWERS[stat.renderStrategy] ?? UnbuiltViewer;
  return <Viewer stat={stat} />;
}

function ExecutableFile({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  const { showInFolder } = useFilePreviewActions(stat.resolvedPath);
  return (
    <FilePreviewErrorState
      title={t("executableFile")}
      secondaryAction={{ label: t("showInFolder"), onClick: showInFolder }}
    />
  );
}

/** Stands in for the viewers of PDF, spreadsheets, Word, web pages and pictures, until they are in `VIEWERS`. */
function UnbuiltViewer({ stat }: ViewerProps) {
  return <FilePreviewFailure path={stat.resolvedPath} />;
}
