// biome-ignore-all lint/a11y/useSemanticElements: see SheetGrid.tsx
import { memo } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { cellAddress } from "./cellAddress.ts";
import { COLUMN_WIDTH, ROW_HEIGHT } from "./gridWindow.ts";
import type { SpreadsheetCell } from "./sheetMessages.ts";

interface SheetCellProps {
  cell: SpreadsheetCell;
  isTabStop: boolean;
  isSelected: boolean;
  /** The part that is drawn: a merged area can be larger than any window. */
  top: number;
  left: number;
  rows: number;
  columns: number;
}

/** More characters than this narrow wouldn't fit. */
const NARROWEST_CHARACTER = 4;
const PADDING = 24;

/** Its clicks and keys are the grid's. No button, since text is selected in it, whoever had the cursor. */
export const SheetCell = memo(({ cell, isTabStop, isSelected, top, left, rows, columns }: SheetCellProps) => {
  const width = columns * COLUMN_WIDTH;
  const longest = Math.max(1, Math.ceil((width - PADDING) / NARROWEST_CHARACTER));
  const text = cell.content.length > longest ? `${cell.content.slice(0, longest)}…` : cell.content;
  const isMerged = rows > 1 || columns > 1;
  return (
    <div
      role="gridcell"
      aria-rowindex={cell.row + 1}
      aria-colindex={cell.column + 1}
      aria-rowspan={cell.rowSpan}
      aria-colspan={cell.colSpan}
      title={cellAddress(cell.row, cell.column)}
      tabIndex={isTabStop ? 0 : -1}
      className={cn(
        "focus-ring -outline-offset-2! absolute flex cursor-default focus-visible:z-1",
        isSelected ? "bg-indigo-100" : "bg-background hover:bg-gray-50",
      )}
      // One pixel less, for the lines.
      style={{ top: top * ROW_HEIGHT, left: left * COLUMN_WIDTH, width: width - 1, height: rows * ROW_HEIGHT - 1 }}
    >
      <span className={cn("size-full px-3 leading-6.75", !isMerged && "truncate")}>
        {/* In a merged area the text stays in view for as long as any of the area does. */}
        {isMerged ? <span className="sticky top-0 left-3 inline-block max-w-full truncate">{text}</span> : text}
      </span>
    </div>
  );
});
