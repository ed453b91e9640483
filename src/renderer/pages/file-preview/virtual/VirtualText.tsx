import { type ClipboardEvent, useMemo, useRef } from "react";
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
const GUTTER_WIDTH = 48;
const GUTTER =
  "pl-12 before:absolute before:left-0 before:w-8 before:whitespace-nowrap before:text-right before:text-muted-foreground before:content-[attr(data-line)]";

/** Plain text of any length, wrapped to the width of its parent, which it fills. */
export function VirtualText({ content, lineHeight, className, positionKey, lineNumbers = false }: VirtualTextProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const width = useObservedWidth(frameRef);
  const gutterWidth = lineNumbers ? GUTTER_WIDTH : 0;
  const rowLength = width === undefined ? 100 : Math.max(16, Math.floor((width - gutterWidth) / CHARACTER_WIDTH));
  const wrapped = useMemo(() => wrapText(content, rowLength), [content, rowLength]);
  const { sourceOffsets } = wrapped;

  /** The browser's own copy would break the line after every row, and lack the rows that aren't in the page. */
  function copySelected(event: ClipboardEvent<HTMLElement>): void {
    event.preventDefault();
    const [start, end] = selectedPart(event.currentTarget, sourceOffsets, content.length);
    event.clipboardData.setData("text/plain", content.slice(start, end));
  }

  return (
    <div ref={frameRef} className="h-full">
      <VirtualPreviewList
        key={rowLength}
        count={sourceOffsets.length}
        sourceOffsets={sourceOffsets}
        estimateSize={() => lineHeight}
        positionKey={positionKey}
        className={cn("h-full select-text", className)}
        selectionKeeps="ends"
        wholeText={content}
        onCopy={copySelected}
        renderItem={({ index }) => (
          <div
            data-line={lineNumbers ? wrapped.lineNumbers[index] : undefined}
            className={cn("wrap-break-word whitespace-pre-wrap", lineNumbers && GUTTER)}
            style={{ minHeight: lineHeight, lineHeight: `${lineHeight}px` }}
          >
            {content.slice(sourceOffsets[index], sourceOffsets[index + 1])}
          </div>
        )}
      />
    </div>
  );
}
