/*
 * Shows a text or code file in the preview. The path goes through `useAnswer`: nothing is drawn
 * while it waits, a failure offers to open the file externally, and an answer is laid out as
 * virtual rows in a frame that marks truncated text.
 */
import { CODE_FILE_EXTENSIONS } from "../../../files/textFileExtensions.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "../FilePreviewErrorState.tsx";
import { useAnswer } from "../useAnswer.ts";
import { useFilePreviewActions } from "../useFilePreviewActions.ts";
import type { ViewerProps } from "../ViewerProps.ts";
import { VirtualText } from "../virtual/VirtualText.tsx";
import { readPreviewText } from "./readPreviewText.ts";
import { TextFileFrame } from "./TextFileFrame.tsx";

/**
 * `lineHeight` is in pixels and serves `VirtualText` as both the estimated and the least height of
 * a row.
 */
const CODE_STYLE = { className: "py-3 font-mono text-[13px]", lineHeight: 24 };
const TEXT_STYLE = { className: "py-3 text-[14px]", lineHeight: 28 };

export function TextCodeViewer({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  // An inline function here would be new at each render and make `useAnswer` ask again each time.
  const text = useAnswer(readPreviewText, stat.resolvedPath);
  const { openExternally } = useFilePreviewActions(stat.resolvedPath);
  if (text.state === "waiting") return null;
  if (text.state === "failed") {
    return (
      <FilePreviewErrorState
        title={t("unableToLoadPreview")}
        description={t("unableToReadThisFile")}
        primaryAction={{ label: t("openExternally"), onClick: openExternally }}
      />
    );
  }
  const style = CODE_FILE_EXTENSIONS.has(stat.ext) ? CODE_STYLE : TEXT_STYLE;
  return (
    <TextFileFrame stat={stat} truncated={text.value.truncated}>
      <div className="h-full pl-5.5">
        <VirtualText content={text.value.content} positionKey="text" {...style} />
      </div>
    </TextFileFrame>
  );
}
