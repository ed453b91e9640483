/*
 * Shows a Markdown file: reads its text, has it parsed into blocks and hands those to the list
 * that draws them. MarkdownViewer does the reading and wraps the document in its path and a value
 * for its pictures. MarkdownDocument needs only the source, and draws blocks while more are still
 * being parsed. A failure to read and a failure to parse end in the same message.
 */
import { useState } from "react";
import { useAgentPauses } from "../../../files/useAgentPauses.ts";
import { PicturesOf } from "../../../files/useOwnAddress.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "../FilePreviewErrorState.tsx";
import { OpeningPreview } from "../OpeningPreview.tsx";
import { usePreviewPositionCache } from "../PreviewPositionCache.ts";
import { readPreviewText } from "../text/readPreviewText.ts";
import { TextFileFrame } from "../text/TextFileFrame.tsx";
import { useAnswer } from "../useAnswer.ts";
import type { ViewerProps } from "../ViewerProps.ts";
import { DocumentPath } from "./besideDocument.tsx";
import { BLOCKS_POSITION_KEY, MarkdownBlockList } from "./MarkdownBlockList.tsx";
import { useMarkdownBlocks } from "./parsing/useMarkdownBlocks.ts";

/** More than fill any window. */
const BLOCKS_PER_SCREEN = 50;

export function MarkdownViewer({ stat }: ViewerProps) {
  const text = useAnswer(readPreviewText, stat.resolvedPath);
  // Passed uncalled, so that the time is taken on the first draw and not on each. Joined with the
  // count of pauses, it gives a value that stays the same through redraws and changes when the
  // count does.
  const [openedAt] = useState(Date.now);
  // Each may have made its pictures anew.
  const agentPauses = useAgentPauses(({ count }) => count);
  if (text.state === "waiting") return null;
  if (text.state === "failed") return <MarkdownFailure />;
  return (
    <TextFileFrame stat={stat} truncated={text.value.truncated}>
      <DocumentPath value={stat.resolvedPath}>
        <PicturesOf value={`${openedAt} ${agentPauses}`}>
          <MarkdownDocument source={text.value.content} />
        </PicturesOf>
      </DocumentPath>
    </TextFileFrame>
  );
}

/** Of any length, in a box of its own. */
export function MarkdownDocument({ source }: { source: string }) {
  const parsed = useMarkdownBlocks(source);
  // Read once, since the saved place may move while the reader scrolls. With a saved index of 120,
  // the list waits for more than 170 blocks or the end of parsing; with 0 it waits only for the
  // first block.
  const [leftAt = 0] = useState(usePreviewPositionCache()?.get(BLOCKS_POSITION_KEY)?.index);
  if (parsed.state === "failed") return <MarkdownFailure />;
  // An empty document never gets a block, so only this ends its wait.
  const isComplete = parsed.state === "parsed";
  // A reader who comes back is shown nothing until the place is there.
  if (!isComplete && parsed.blocks.length <= (leftAt && leftAt + BLOCKS_PER_SCREEN)) return <OpeningPreview />;
  return <MarkdownBlockList source={source} blocks={parsed.blocks} isComplete={isComplete} />;
}

function MarkdownFailure() {
  const { t } = useTranslation("common");
  return <FilePreviewErrorState title={t("markdownPreviewFailed")} description={t("unableToReadThisMarkdownFile")} />;
}
