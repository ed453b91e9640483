import type { VirtualItem } from "@tanstack/react-virtual";
import {
  type CSSProperties,
  type LiHTMLAttributes,
  type OlHTMLAttributes,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useReducer,
} from "react";
import { type CopyPart, useLongText } from "../../../shell/longTexts.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { type PreviewRowsOptions, usePreviewRows } from "./usePreviewRows.ts";

export interface VirtualPreviewListHandle {
  scrollToIndex(index: number): void;
}

/** What is visible of the list, seen from a row's top left corner. */
export interface RowViewport {
  top: number;
  left: number;
  width: number;
  height: number;
}

export interface VirtualPreviewListProps extends PreviewRowsOptions {
  ref?: Ref<VirtualPreviewListHandle>;
  renderItem(row: VirtualItem, viewport: RowViewport): ReactNode;
  /** For rows that draw only their visible part: they are drawn at every scroll, not only when the rows change. */
  followsViewport?: boolean;
  /** Of the box that scrolls. It needs a height, or a greatest one. */
  className?: string;
  contentClassName?: string;
  contentTag?: "div" | "ol" | "ul";
  contentProps?: OlHTMLAttributes<HTMLElement>;
  getItemProps?(index: number): LiHTMLAttributes<HTMLElement>;
  /** Makes it a text that Ctrl+A selects. Gives what the browser can't copy, as it isn't in the page. */
  copyPart?: CopyPart;
}

/** A float has the height, since it isn't copied: otherwise two copied items would take the room of the whole list. */
export const AS_HIGH_AS_ALL = "relative flow-root before:float-left before:h-(--all-rows)";

/** Long content, of which only the rows near the window are in the page. It remembers where its reader was. */
export function VirtualPreviewList(props: VirtualPreviewListProps) {
  const { ref, renderItem, followsViewport, className, contentClassName, contentProps, getItemProps, copyPart } = props;
  const { virtualizer, boxRef, save, scrollToIndex, yieldToReader } = usePreviewRows(props);
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  useLongText(boxRef, copyPart);
  useImperativeHandle(ref, () => ({ scrollToIndex }));

  const Content = props.contentTag ?? "div";
  const Row = Content === "div" ? "div" : "li";
  const { width = 0, height = 0 } = virtualizer.scrollRect ?? {};
  const left = followsViewport ? (boxRef.current?.scrollLeft ?? 0) : 0;
  const totalSize = virtualizer.getTotalSize();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notices that the reader scrolls
    <div
      ref={boxRef}
      data-preview-scroll={props.count}
      data-long-text={copyPart && ""}
      // A click into a text must take the focus from any other, even where there is nothing to scroll.
      tabIndex={totalSize > height ? 0 : copyPart && -1}
      className={cn("focus-ring -outline-offset-2! overflow-auto [overflow-anchor:none]", className)}
      onScroll={() => {
        save();
        if (followsViewport) redraw();
      }}
      onWheel={yieldToReader}
      onPointerDown={yieldToReader}
      onTouchStart={yieldToReader}
      onKeyDown={yieldToReader}
    >
      <Content
        {...contentProps}
        className={cn(AS_HIGH_AS_ALL, contentProps?.className, contentClassName)}
        style={{ "--all-rows": `${totalSize}px` } as CSSProperties}
      >
        {virtualizer.getVirtualItems().map((row) => {
          const itemProps = getItemProps?.(row.index);
          return (
            <Row
              key={row.key}
              {...itemProps}
              ref={virtualizer.measureElement}
              data-index={row.index}
              className={cn(
                "absolute left-0 w-full in-data-copying:static in-data-copying:w-auto",
                itemProps?.className,
              )}
              style={{ ...itemProps?.style, top: row.start }}
            >
              {renderItem(row, { top: (virtualizer.scrollOffset ?? 0) - row.start, left, width, height })}
            </Row>
          );
        })}
      </Content>
    </div>
  );
}
