// biome-ignore-all lint/a11y/useSemanticElements: a table's own elements can't leave out the rows that aren't in view
import { groupBy, isEqual, sortBy, uniq } from "es-toolkit";
import { type ClipboardEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLongText } from "../../../shell/longTexts.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { usePreviewPositionCache } from "../PreviewPositionCache.ts";
import { CellDialog } from "./CellDialog.tsx";
import {
  COLUMN_WIDTH,
  type GridWindow,
  gridWindowOf,
  heightOf,
  ROW_HEIGHT,
  rangeAround,
  renderedPart,
  scrollTopOf,
} from "./gridWindow.ts";
import { SheetCell } from "./SheetCell.tsx";
import type { SheetCellRange, SpreadsheetCell, SpreadsheetSheetInfo } from "./sheetMessages.ts";

export interface SheetGridProps {
  sheet: SpreadsheetSheetInfo;
  sheetIndex: number;
  /** Those that have been read, near the window. */
  cells: SpreadsheetCell[];
  /**
   * Must stay the same function between renders: the effect that asks for cells depends on it and
   * would ask again.
   */
  wantRange(sheet: number, near: SheetCellRange, far: SheetCellRange): void;
  readText(sheet: number, range: SheetCellRange): Promise<string>;
}

/** Drawn behind the cells, so that a place without any looks like a sheet, too. */
const GRID_LINES = {
  backgroundImage:
    "linear-gradient(to right, transparent calc(100% - 1px), var(--color-border) 0), linear-gradient(to bottom, transparent calc(100% - 1px), var(--color-border) 0)",
  backgroundSize: `${COLUMN_WIDTH}px ${ROW_HEIGHT}px`,
};

const ARROWS: Record<string, [down: number, right: number]> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

/**
 * The smallest area that holds both cells whole, in whichever order they come. Its ends belong to
 * it: a cell in row 2 with a row span of 3 reaches to row 4.
 */
function areaOf(...cells: [Omit<SpreadsheetCell, "content">, Omit<SpreadsheetCell, "content">]): SheetCellRange {
  return {
    rowStart: Math.min(...cells.map(({ row }) => row)),
    rowEnd: Math.max(...cells.map(({ row, rowSpan }) => row + rowSpan - 1)),
    columnStart: Math.min(...cells.map(({ column }) => column)),
    columnEnd: Math.max(...cells.map(({ column, colSpan }) => column + colSpan - 1)),
  };
}

/**
 * Scrolling gives a window, a new window asks `wantRange` for cells, and of those that arrive in
 * `cells` the ones within the window's rendered part are drawn, each at its absolute place.
 * Clicks, keys and copying are handled once for the whole grid, which finds the cell through the
 * ARIA indexes in the page. Those attributes in `SheetCell` are therefore needed for more than
 * accessibility.
 */
export function SheetGrid({ sheet, sheetIndex, cells, wantRange, readText }: SheetGridProps) {
  const boxRef = useRef<HTMLDivElement>(null);
  const positions = usePreviewPositionCache();
  const positionKey = `sheet:${sheetIndex}`;
  // Undefined until the layout effect has measured the box. In this component the name hides the
  // global `window`.
  const [window, setWindow] = useState<GridWindow>();
  const [opened, setOpened] = useState<SpreadsheetCell>();
  /** In which the user's selection begins and ends. Out of the page they would take it along. */
  const [selectionEnds, setSelectionEnds] = useState<SpreadsheetCell[]>([]);

  const follow = useLatest((box: HTMLElement) => {
    const next = gridWindowOf(box, sheet);
    // The window is a new object each time, so without this comparison each scroll event would
    // render the grid again.
    if (!isEqual(next, window)) setWindow(next);
  });
  // Runs before the browser paints, so the remembered position appears without a jump from the
  // top. A sheet with no remembered position begins at its first cell.
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box) return;
    const { index = 0, offset = 0, left = 0 } = positions?.get(positionKey) ?? {};
    box.scrollTo(left, scrollTopOf(index, box, sheet) + offset);
    follow.current(box);
    const observer = new ResizeObserver(() => follow.current(box));
    observer.observe(box);
    return () => observer.disconnect();
  }, [positions, positionKey, follow, sheet]);

  useEffect(() => {
    // An empty sheet has no cell that a range could begin or end with.
    if (!window || sheet.rows === 0 || sheet.columns === 0) return;
    wantRange(sheetIndex, rangeAround(window, 1, sheet), rangeAround(window, 2, sheet));
  }, [window, sheet, sheetIndex, wantRange]);

  function scrolled(box: HTMLElement): void {
    const { scrollTop, scrollLeft } = box;
    positions?.set(positionKey, {
      index: gridWindowOf(box, sheet).firstRow,
      offset: scrollTop % ROW_HEIGHT,
      left: scrollLeft,
    });
    follow.current(box);
  }

  // Finds a merged cell from any place it covers: one in row 2 with a row span of 3 answers for
  // rows 2 to 4. The selection's ends are searched last, for when `cells` no longer has them.
  const cellAt = (row: number, column: number) =>
    [...cells, ...selectionEnds].find(
      (cell) =>
        cell.row <= row &&
        row < cell.row + cell.rowSpan &&
        cell.column <= column &&
        column < cell.column + cell.colSpan,
    );
  const cellOf = (target: EventTarget | null | undefined) => {
    // A selection begins and ends mostly in text nodes, which have no `closest`.
    const box = (target instanceof Text ? target.parentElement : (target as Element | undefined))?.closest(
      "[role=gridcell]",
    );
    // The attributes count from 1, the cells from 0. A cell of another grid doesn't count.
    return box && boxRef.current?.contains(box)
      ? cellAt(Number(box.ariaRowIndex) - 1, Number(box.ariaColIndex) - 1)
      : undefined;
  };

  function pressKey(event: KeyboardEvent): void {
    const from = cellOf(event.target);
    const way = ARROWS[event.key];
    if (!from || !(way || event.key === "Enter" || event.key === " ")) return;
    event.preventDefault();
    if (!way) {
      setOpened(from);
      return;
    }
    const [down, right] = way;
    // Down and right step over the whole span, up and left go back by one: from row 2 with a row
    // span of 3, down leads to row 5 and up to row 1.
    const to = cellAt(from.row + (down > 0 ? from.rowSpan : down), from.column + (right > 0 ? from.colSpan : right));
    // Without a cell there, the numbers are `NaN` and the selector matches nothing, so the focus
    // stays where it is.
    const place = `[aria-rowindex="${Number(to?.row) + 1}"][aria-colindex="${Number(to?.column) + 1}"]`;
    const next = event.currentTarget.querySelector<HTMLElement>(place);
    // Focusing would scroll in the browser's own way; the next line moves the grid no further than
    // needed.
    next?.focus({ preventScroll: true });
    next?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  const followSelection = useLatest(() => {
    const selection = getSelection();
    // A selection within one cell leaves a single end, so `to` below is undefined and the text
    // keeps its usual highlight instead of the cell being coloured.
    const ends = uniq([selection?.anchorNode, selection?.focusNode].flatMap((node) => cellOf(node) ?? []));
    if (!isEqual(ends, selectionEnds)) setSelectionEnds(ends);
  });
  useEffect(() => {
    const follow = () => followSelection.current();
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  }, [followSelection]);

  /** With nothing selected, the frame around a cell looks as if it were. */
  function copyFramed(event: ClipboardEvent): void {
    const cell = getSelection()?.isCollapsed ? cellOf(event.target) : undefined;
    if (!cell) return;
    // Without this, the browser would ignore the data set here. The text comes from the cell,
    // since the page may show it shortened.
    event.preventDefault();
    event.clipboardData.setData("text/plain", cell.content);
  }

  useLongText(boxRef, (_box, { startContainer, startOffset, endContainer, endOffset }) => {
    const [start, end] = [cellOf(startContainer), cellOf(endContainer)];
    // Both ends are found in the same lists, so one cell is one object. Its text is already here
    // and needs no reading: a selection from offset 10 to the end of what is shown gives all the
    // content from there on.
    if (start && start === end) {
      // Of a long text, the page has only the beginning.
      return endOffset === endContainer.textContent?.length ? start.content.slice(startOffset) : undefined;
    }
    // An end outside the cells counts as the sheet's first or last cell. With both outside, in a
    // sheet of 100 rows and 5 columns, rows 0 to 99 and columns 0 to 4 are read.
    const single = { rowSpan: 1, colSpan: 1 };
    const last = { row: sheet.rows - 1, column: sheet.columns - 1, ...single };
    return readText(sheetIndex, areaOf(start ?? { row: 0, column: 0, ...single }, end ?? last));
  });

  // Whoever drags down a column means that column, not the rows between.
  const [from, to] = selectionEnds;
  const selected = from && to && areaOf(from, to);
  const isSelected = (cell: SpreadsheetCell) => {
    const { rows = 0, columns = 0 } = selected ? renderedPart(cell, selected) : {};
    return rows > 0 && columns > 0;
  };

  // A single cell takes part in the Tab order, the one at the window's top left; from there the
  // arrow keys lead on.
  const tabStop = window && cellAt(window.firstRow, window.firstColumn);
  const drawn = cells.flatMap((cell) => {
    const part = window && renderedPart(cell, window.rendered);
    return part && part.rows > 0 && part.columns > 0 ? [{ cell, part }] : [];
  });
  // Compared by place, not by object, because cells that were read again are new objects. The same
  // cell would otherwise stand in its row twice, under one key.
  const kept = selectionEnds
    .filter(({ row, column }) => !drawn.some(({ cell }) => cell.row === row && cell.column === column))
    .map((cell) => ({ cell, part: { top: cell.row, left: cell.column, rows: 1, columns: cell.colSpan } }));
  // A selection takes what lies between its ends in the page, so the cells must stand there as they are read.
  const inOrder = sortBy([...drawn, ...kept], [({ cell }) => cell.column]);
  // Sorting by column is enough: an object lists whole-number keys in ascending order, so row 3
  // comes before row 12 whichever was added first.
  const rows = Object.entries(groupBy(inOrder, ({ cell }) => cell.row));
  return (
    <div
      ref={boxRef}
      data-long-text
      className="h-full overflow-auto"
      onScroll={(event) => scrolled(event.currentTarget)}
    >
      <div
        role="grid"
        aria-label={sheet.name}
        aria-rowcount={sheet.rows}
        aria-colcount={sheet.columns}
        className={cn("relative select-text overflow-clip text-[13px]", selected && "selection:bg-transparent")}
        style={{ ...GRID_LINES, width: sheet.columns * COLUMN_WIDTH, height: heightOf(sheet) }}
        // Otherwise a column could be dragged as text, since the page also selects what lies between the last one's cells.
        onMouseDown={({ button, shiftKey }) => button === 0 && !shiftKey && getSelection()?.removeAllRanges()}
        onClick={({ target }) => setOpened(cellOf(target))}
        onKeyDown={pressKey}
        onCopy={copyFramed}
      >
        {rows.map(([row, cellsInRow]) => (
          // biome-ignore lint/a11y/useFocusableInteractive: its cells are
          <div key={row} role="row" aria-rowindex={Number(row) + 1} className="contents">
            {cellsInRow.map(({ cell, part }) => (
              <SheetCell
                key={cell.column}
                cell={cell}
                isTabStop={cell === tabStop}
                isSelected={isSelected(cell)}
                {...part}
                top={part.top - (window?.skippedRows ?? 0)}
              />
            ))}
          </div>
        ))}
      </div>
      {opened && (
        <CellDialog cell={opened} sheet={sheet} sheetIndex={sheetIndex} onClose={() => setOpened(undefined)} />
      )}
    </div>
  );
}
