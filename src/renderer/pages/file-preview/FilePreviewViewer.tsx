/*
 * Maps the render strategy of a ready stat to the component that draws it. All but the executable
 * panel are lazy, so the first render of a viewer suspends and needs a Suspense boundary above it,
 * which FilePreviewView has. Files of zero bytes are turned away before a viewer renders, except
 * for the kinds where empty content is valid.
 */
import { type ComponentType, lazy } from "react";
import type { RenderStrategy } from "#shared/files/filePreview.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "./FilePreviewErrorState.tsx";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import type { ViewerProps } from "./ViewerProps.ts";

/** Each is loaded when it is first used. An unsupported file has none: the system opens it. */
const VIEWERS: Partial<Record<RenderStrategy, ComponentType<ViewerProps>>> = {
  executable: ExecutableFile,
  "docx-viewer": lazy(async () => ({ default: (await import("./word/WordViewer.tsx")).WordViewer })),
  "html-viewer": lazy(async () => ({ default: (await import("./WebPageViewer.tsx")).WebPageViewer })),
  "image-viewer": lazy(async () => ({ default: (await import("./ImageViewer.tsx")).ImageViewer })),
  "markdown-viewer": lazy(async () => ({ default: (await import("./markdown/MarkdownViewer.tsx")).MarkdownViewer })),
  "pdf-viewer": lazy(async () => ({ default: (await import("./pdf/PdfViewer.tsx")).PdfViewer })),
  "spreadsheet-viewer": lazy(async () => ({
    default: (await import("./spreadsheet/SpreadsheetViewer.tsx")).SpreadsheetViewer,
  })),
  "text-viewer": lazy(async () => ({ default: (await import("./text/TextCodeViewer.tsx")).TextCodeViewer })),
};

/** Any other file without content is broken. */
const MAY_BE_EMPTY: RenderStrategy[] = ["text-viewer", "markdown-viewer"];

export function FilePreviewViewer({ stat }: ViewerProps) {
  const Viewer = VIEWERS[stat.renderStrategy];
  // A Markdown file of 0 bytes goes on to its viewer, while a PDF of 0 bytes ends here as "empty".
  if (stat.size === 0 && !MAY_BE_EMPTY.includes(stat.renderStrategy))
    return <FilePreviewFailure path={stat.resolvedPath} reason="empty" />;
  // The map is partial: a strategy without an entry draws nothing instead of throwing.
  return Viewer && <Viewer stat={stat} />;
}

/**
 * Offers only the way to the folder. As a function declaration it is hoisted, so VIEWERS can name
 * it further up.
 */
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
