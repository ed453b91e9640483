// biome-ignore-all lint/a11y/noRedundantRoles: elements that are placed one by one have no role by themselves
import { useVirtualizer } from "@tanstack/react-virtual";
import { type CSSProperties, type UIEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { cn } from "../../../../ui-kit/cn.ts";
import { usePreviewPositionCache } from "../../PreviewPositionCache.ts";
import { useSelectedRows, withRows } from "../../virtual/listSelection.ts";
import { DRAWN_WHOLE, useDrawnAround } from "../../virtual/usePreviewRows.ts";
import { AS_HIGH_AS_ALL } from "../../virtual/VirtualPreviewList.tsx";
import { MarkdownContent } from "../MarkdownContent.tsx";
import { type MarkdownElement, sourceOf } from "../markdownTree.ts";
import { usePositionKey } from "../usePositionKey.ts";
import { TableToolbar } from "./TableToolbar.tsx";
import { type CellWindow, layoutTable, type PlacedCell, visibleTableCells } from "./tableLayout.ts";

/**
 * In pixels, and the same for every row, so that places can be had by multiplying: row 10 begins
 * at 480. Content that needs more room scrolls inside its cell.
 */
const ROW_HEIGHT = 48;
/**
 * Fixed like the height of a row: column 3 begins at 540. The full width of the table and the left
 * edge of each cell are counted from it.
 */
const COLUMN_WIDTH = 180;
/** A table with more isn't drawn whole. */
const MOST_COLUMNS = 20;

/**
 * Places the cells of a table one by one, and only those near the view. Two virtualizers watch the
 * same box, one for rows and one for columns, and their results make up the window of cells to
 * draw. The cells that touch this window are grouped by the row they are drawn in, and Cell cuts
 * each to the window's edges. The scroll position is saved under the table's key and read back
 * when it is mounted again.
 */
export function MarkdownVirtualTable({ node }: { node: MarkdownElement }) {
  const layout = useMemo(() => layoutTable(node), [node]);
  const cache = usePreviewPositionCache();
  const positionKey = usePositionKey("table", node);
  // Held in state because the effect below scrolls whenever this object changes: a new one for
  // each draw would pull the reader back. A saved index of 10 with an offset of 20 gives a top of
  // 500.
  const [start] = useState(() => {
    const { index = 0, offset = 0, left = 0 } = cache?.get(positionKey) ?? {};
    return { top: index * ROW_HEIGHT + offset, left };
  });
  const box = useRef<HTMLDivElement>(null);
  const selectedRows = useSelectedRows(box);
  const getScrollElement = () => box.current;
  // Both limits must hold, since a few rows with very many columns are a lot of cells too.
  const isShort = layout.rows.length <= DRAWN_WHOLE && layout.columns <= MOST_COLUMNS;
  const [rowsAround, columnsAround] = [useDrawnAround(3, isShort), useDrawnAround(1, isShort)];
  const rows = useVirtualizer({
    getScrollElement,
    count: layout.rows.length,
    estimateSize: () => ROW_HEIGHT,
    overscan: rowsAround,
    // The rows drawn depend on the selection as well as on the scroll position. The window below
    // is therefore taken from the rows that come back, not from where the box is scrolled to.
    rangeExtractor: (visible) => withRows(visible, selectedRows),
    initialOffset: start.top,
  }).getVirtualItems();
  const columns = useVirtualizer({
    getScrollElement,
    horizontal: true,
    count: layout.columns,
    estimateSize: () => COLUMN_WIDTH,
    overscan: columnsAround,
    initialOffset: start.left,
  }).getVirtualItems();
  // Runs before the browser paints, so that a table left halfway doesn't show its top left corner
  // first.
  useLayoutEffect(() => {
    box.current?.scrollTo(start);
  }, [start]);

  // Takes apart what start puts together: 500 from the top is saved as index 10 and offset 20. The
  // left side is kept as plain pixels.
  function save({ currentTarget: { scrollTop, scrollLeft } }: UIEvent) {
    cache?.set(positionKey, {
      index: Math.floor(scrollTop / ROW_HEIGHT),
      offset: scrollTop % ROW_HEIGHT,
      left: scrollLeft,
    });
  }

  // Without rows or columns, the last number is -1 and lies before the first, which makes an empty
  // window.
  const drawn: CellWindow = {
    firstRow: rows[0]?.index ?? 0,
    lastRow: rows.at(-1)?.index ?? -1,
    firstColumn: columns[0]?.index ?? 0,
    lastColumn: columns.at(-1)?.index ?? -1,
  };
  // The row in which a spanning cell begins may not be drawn, so such a cell goes to the first row
  // that is. With rows 5 to 12 drawn, a cell that covers rows 3 to 6 is put in row 5.
  const strips = Map.groupBy(visibleTableCells(layout, drawn), ({ row }) => Math.max(row, drawn.firstRow));
  return (
    <div className="w-fit max-w-full">
      <TableToolbar layout={layout} />
      <div
        ref={box}
        // Of a row without all of its columns, the source is copied.
        data-preview-scroll={columns.length === layout.columns ? layout.rows.length : "wide"}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
        tabIndex={0}
        className="focus-ring -outline-offset-2! max-h-[60vh] overflow-auto rounded-md border border-border"
        onScroll={save}
      >
        <table
          // Its parts are placed one by one, and form a table of the browser's only for the moment in which they are copied.
          role="table"
          aria-rowcount={layout.rows.length}
          aria-colcount={layout.columns}
          className={cn(AS_HIGH_AS_ALL, "text-sm")}
          style={
            {
              "--all-rows": `${layout.rows.length * ROW_HEIGHT}px`,
              width: layout.columns * COLUMN_WIDTH,
            } as CSSProperties
          }
        >
          <tbody role="presentation">
            {rows.map(({ index, start: top }) => (
              <tr
                key={index}
                role="row"
                data-index={index}
                aria-rowindex={index + 1}
                className="absolute left-0 in-data-copying:static"
                style={{ top, height: ROW_HEIGHT }}
              >
                {strips.get(index)?.map((cell) => (
                  <Cell key={`${cell.row}:${cell.column}`} cell={cell} drawn={drawn} />
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </div>
  );
}

/** Cut to what is drawn, so that a spanning cell stays while any part of it is in view. */
function Cell({ cell, drawn }: { cell: PlacedCell; drawn: CellWindow }) {
  const { element, row, column, rowSpan, colSpan } = cell;
  // A cell that begins left of the window is drawn from the window's first column. The top needs
  // no such step, since the cell lies in the row it was grouped under.
  const firstColumn = Math.max(column, drawn.firstColumn);
  const isHeader = element.tagName === "th";
  const Tag = isHeader ? "th" : "td";
  // The place in the whole table, counted from 1 and not cut to the window: a cell that begins in
  // row 3 says 4, even while it is drawn in row 5.
  const place = {
    "aria-rowindex": row + 1,
    "aria-colindex": column + 1,
    "aria-rowspan": rowSpan,
    "aria-colspan": colSpan,
  };
  // The style covers just the drawn part. A cell at column 2 that spans 3, with columns 3 to 10
  // drawn, starts at 540 and is 360 wide. The span attributes keep their full numbers, which count
  // when the cells turn static for copying.
  return (
    <Tag
      role={isHeader ? "columnheader" : "cell"}
      {...place}
      colSpan={colSpan}
      rowSpan={rowSpan}
      data-source={sourceOf(element)}
      className={cn(
        "absolute top-0 content-center-safe overflow-auto border-border border-r border-b px-3 text-start in-data-copying:static",
        isHeader ? "bg-gray-50 font-semibold" : "bg-background",
      )}
      style={{
        left: firstColumn * COLUMN_WIDTH,
        width: (Math.min(column + colSpan, drawn.lastColumn + 1) - firstColumn) * COLUMN_WIDTH,
        height: (Math.min(row + rowSpan, drawn.lastRow + 1) - Math.max(row, drawn.firstRow)) * ROW_HEIGHT,
        textAlign: element.properties.align as CSSProperties["textAlign"],
      }}
    >
      <MarkdownContent nodes={element.children} />
    </Tag>
  );
}
