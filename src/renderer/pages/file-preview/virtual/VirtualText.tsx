/*
 * Draws long text as a virtual list. The frame's observed width gives a row length in characters,
 * `wrapText` cuts the content by it, and `sourceOffsets` tells where each row begins. Drawn rows
 * and copied text are both sliced from `content` by these offsets, so a copy can include rows that
 * aren't in the page.
 */
import { useMemo, useRef } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { useObservedWidth } from "../../../ui-kit/useObservedWidth.ts";
import { selectedPart } from "./listSelection.ts";
import { VirtualPreviewList } from "./VirtualPreviewList.tsx";
import { wrapText } from "./wrapText.ts";

export interface VirtualTextProps {
  content: string;
  lineHeight: number;
  className?: string;
  positionKey: string;
  lineNumbers?: boolean;
}

const CHARACTER_WIDTH = 8;
/**
 * Matches `pl-12` in `GUTTER` at a root font size of 16 pixels; change both together.
 */
const GUTTER_WIDTH = 48;
const GUTTER =
  "pl-12 before:absolute before:left-0 before:w-8 before:whitespace-nowrap before:text-right before:text-muted-foreground before:content-[attr(data-line)]";

/** Plain text of any length, wrapped to the width of its parent, which it fills. */
export function VirtualText(props: VirtualTextProps) {
  const { content, lineHeight, className, positionKey, lineNumbers = false } = props;
  const frameRef = useRef<HTMLDivElement>(null);
  const width = useObservedWidth(frameRef);
  const gutterWidth = lineNumbers ? GUTTER_WIDTH : 0;
  // Until the width is known, 100 is used. With line numbers and 640 pixels, (640 - 48) / 8 gives
  // 74; a very narrow frame still gets 16.
  const rowLength = width === undefined ? 100 : Math.max(16, Math.floor((width - gutterWidth) / CHARACTER_WIDTH));
  const wrapped = useMemo(() => wrapText(content, rowLength), [content, rowLength]);
  const { sourceOffsets } = wrapped;

  // As the list's key, a new `rowLength` mounts it afresh, without heights measured for the old
  // rows.
  return (
    <div ref={frameRef} className="h-full">
      <VirtualPreviewList
        key={rowLength}
        count={sourceOffsets.length}
        sourceOffsets={sourceOffsets}
        estimateSize={() => lineHeight}
        positionKey={positionKey}
        className={cn("h-full select-text", className)}
        copyPart={(box, selected) => content.slice(...selectedPart(box, selected, sourceOffsets, content.length))}
        // What is copied has no line breaks but its own.
        getItemProps={() => ({ className: "in-data-copying:inline" })}
        renderItem={({ index }) => (
          <div
            data-line={lineNumbers ? wrapped.lineNumbers[index] : undefined}
            className={cn("wrap-break-word whitespace-pre-wrap in-data-copying:inline", lineNumbers && GUTTER)}
            style={{ minHeight: lineHeight, lineHeight: `${lineHeight}px` }}
          >
            {content.slice(sourceOffsets[index], sourceOffsets[index + 1])}
          </div>
        )}
      />
    </div>
  );
}
