/*
 * Shows a workbook as a grid, with tabs above it when it has more than one sheet. useSpreadsheet
 * supplies the state, and until that is open the opening or the failure page takes the grid's
 * place. The grid gets wantRange and readText to ask for cells itself; the answers come back
 * through the state and are passed down to it as cells.
 */
import { loadable } from "@korvane/shell/page";
import { clamp } from "es-toolkit";
import { useState } from "react";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../ui-kit/navigation/Tabs.tsx";
import { FilePreviewFailure } from "../FilePreviewFailure.tsx";
import { OpeningPreview } from "../OpeningPreview.tsx";
import { usePreviewPositionCache } from "../PreviewPositionCache.ts";
import type { ViewerProps } from "../ViewerProps.ts";
import { SheetGrid } from "./SheetGrid.tsx";
import { useSpreadsheet } from "./useSpreadsheet.ts";

const POSITION_KEY = "spreadsheet";

export function SpreadsheetViewer({ stat }: ViewerProps) {
  const { spreadsheet, wantRange, readText } = useSpreadsheet(loadable(stat.previewUrl));
  const positions = usePreviewPositionCache();
  const [chosen, setChosen] = useState(positions?.get(POSITION_KEY)?.index ?? 0);
  if (spreadsheet.state === "failed")
    return <FilePreviewFailure path={stat.resolvedPath} reason={spreadsheet.reason} />;
  if (spreadsheet.state === "opening") return <OpeningPreview />;

  const { sheets, shown } = spreadsheet;
  // A remembered index can lie beyond this file's sheets: 4 becomes 2 when there are three.
  // Without sheets it becomes 0, where no sheet is found, and nothing is drawn.
  const index = clamp(chosen, 0, Math.max(0, sheets.length - 1));
  const sheet = sheets[index];
  if (!sheet) return null;
  // The last answer can belong to another sheet; its cells must not appear in this one's grid.
  const cells = shown?.sheet === index ? shown.cells : [];
  const grid = (
    <SheetGrid key={index} sheet={sheet} sheetIndex={index} cells={cells} wantRange={wantRange} readText={readText} />
  );
  if (sheets.length === 1) return grid;

  function choose(value: string): void {
    positions?.set(POSITION_KEY, { index: Number(value), offset: 0, left: 0 });
    setChosen(Number(value));
  }

  return (
    <Tabs variant="underline" value={String(index)} onValueChange={choose} className="h-full">
      <TabsList className="overflow-x-auto px-5.5">
        {sheets.map(({ name }, place) => (
          <TabsTrigger key={name} value={String(place)} className="not-data-active:font-normal">
            {name}
          </TabsTrigger>
        ))}
      </TabsList>
      <TabsContent key={index} value={String(index)} tabIndex={-1} className="min-h-0 flex-1">
        {grid}
      </TabsContent>
    </Tabs>
  );
}
