// biome-ignore-all lint/a11y/useSemanticElements: a table's own elements can't leave out the rows that aren't in view
import { groupBy, isEqual } from "es-toolkit";
import { type ClipboardEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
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
import { SheetCellButton } from "./SheetCellButton.tsx";
import type { SheetCellRange, SpreadsheetCell, SpreadsheetSheetInfo } from "./sheetMessages.ts";
import { textOfCells } from "./textOfCells.ts";

export interface SheetGridProps {
  sheet: SpreadsheetSheetInfo;
  sheetIndex: number;
  /** Those that have been read, near the window. */
  cells: SpreadsheetCell[];
  wantRange(sheet: number, near: SheetCellRange, far: SheetCellRange): void;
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

export function SheetGrid({ sheet, sheetIndex, cells, wantRange }: SheetGridProps) {
  const boxRef = useRef<HTMLDivElement>(null);
  const positions = usePreviewPositionCache();
  const positionKey = `sheet:${sheetIndex}`;
  const [window, setWindow] = useState<GridWindow>();
  const [opened, setOpened] = useState<SpreadsheetCell>();

  const follow = useLatest((box: HTMLElement) => {
    const next = gridWindowOf(box, sheet);
    if (!isEqual(next, window)) setWindow(next);
  });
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

  const cellAt = (row: number, column: number) =>
    cells.find(
      (cell) =>
        cell.row <= row &&
        row < cell.row + cell.rowSpan &&
        cell.column <= column &&
        column < cell.column + cell.colSpan,
    );
  const cellOf = (target: EventTarget) => {
    const button = (target as Element).closest("[role=gridcell]");
    return button ? cellAt(Number(button.ariaRowIndex) - 1, Number(button.ariaColIndex) - 1) : undefined;
  };

  function moveFocus(event: KeyboardEvent): void {
    const from = cellOf(event.target);
    const [down, right] = ARROWS[event.key] ?? [];
    if (!from || down === undefined || right === undefined) return;
    event.preventDefault();
    const to = cellAt(from.row + (down > 0 ? from.rowSpan : down), from.column + (right > 0 ? from.colSpan : right));
    const place = `[aria-rowindex="${Number(to?.row) + 1}"][aria-colindex="${Number(to?.column) + 1}"]`;
    const button = event.currentTarget.querySelector<HTMLElement>(place);
    button?.focus({ preventScroll: true });
    button?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  /** The browser would take cells for letters of one word: 3 pieces for 2,369.92 became 32,369.92. */
  function copyCells(event: ClipboardEvent): void {
    const selection = getSelection();
    const buttons = [...event.currentTarget.querySelectorAll("[role=gridcell]")];
    const selected = buttons.flatMap((it) => (selection?.containsNode(it, true) && cellOf(it)) || []);
    if (selected.length < 2) return;
    event.preventDefault();
    event.clipboardData.setData("text/plain", textOfCells(selected));
  }

  const tabStop = window && cellAt(window.firstRow, window.firstColumn);
  const drawn = cells.flatMap((cell) => {
    const part = window && renderedPart(cell, window.rendered);
    return part && part.rows > 0 && part.columns > 0 ? [{ cell, part }] : [];
  });
  const rows = Object.entries(groupBy(drawn, ({ cell }) => cell.row));
  return (
    <div ref={boxRef} className="h-full overflow-auto" onScroll={(event) => scrolled(event.currentTarget)}>
      <div
        role="grid"
        aria-label={sheet.name}
        aria-rowcount={sheet.rows}
        aria-colcount={sheet.columns}
        className="relative select-text text-[13px]"
        style={{ ...GRID_LINES, width: sheet.columns * COLUMN_WIDTH, height: heightOf(sheet) }}
        onClick={({ target }) => setOpened(cellOf(target))}
        onKeyDown={moveFocus}
        onCopy={copyCells}
      >
        {rows.map(([row, cellsInRow]) => (
          // biome-ignore lint/a11y/useFocusableInteractive: its cells are
          <div key={row} role="row" aria-rowindex={Number(row) + 1} className="contents">
            {cellsInRow.map(({ cell, part }) => (
              <SheetCellButton
                key={cell.column}
                cell={cell}
                isTabStop={cell === tabStop}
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
