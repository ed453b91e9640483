/*
 * Shows the whole text of one cell in a scrolling dialog, titled with the sheet's name and the
 * cell's address.
 */
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { VirtualText } from "../virtual/VirtualText.tsx";
import { cellAddress } from "./cellAddress.ts";
import type { SpreadsheetCell, SpreadsheetSheetInfo } from "./sheetMessages.ts";

interface CellDialogProps {
  cell: SpreadsheetCell;
  sheet: SpreadsheetSheetInfo;
  /**
   * Part of the position key, so that the same address on two sheets gives two keys.
   */
  sheetIndex: number;
  /**
   * The dialog is open for as long as it is rendered, so the owner must stop rendering it here.
   */
  onClose(): void;
}

/** All of a cell's text, of which the grid shows only the beginning. */
export function CellDialog({ cell: { row, column, content }, sheet, sheetIndex, onClose }: CellDialogProps) {
  return (
    <Dialog open closeable onOpenChange={onClose} title={`${sheet.name} · ${cellAddress(row, column)}`}>
      <div className="h-[60vh]">
        <VirtualText
          content={content}
          lineHeight={24}
          positionKey={`cell:${sheetIndex}:${row}:${column}`}
          className="font-mono text-[13px] text-foreground"
        />
      </div>
    </Dialog>
  );
}
