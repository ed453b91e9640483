import { useCallback, useEffect, useRef, useState } from "react";
import { errorMessage } from "#shared/errorMessage.ts";
import { RangeRequests } from "./RangeRequests.ts";
import type {
  SheetCellRange,
  SpreadsheetCell,
  SpreadsheetSheetInfo,
  SpreadsheetWorkerRequest,
  SpreadsheetWorkerResponse,
} from "./sheetMessages.ts";

export type Spreadsheet =
  | { state: "opening" }
  | { state: "open"; sheets: SpreadsheetSheetInfo[]; shown: { sheet: number; cells: SpreadsheetCell[] } | undefined }
  | { state: "failed"; message: string };

/** Reads the workbook in a worker, which then answers for the cells near the window. */
export function useSpreadsheet(url: string, ext: string) {
  const [spreadsheet, setSpreadsheet] = useState<Spreadsheet>({ state: "opening" });
  const requests = useRef<RangeRequests>(undefined);

  useEffect(() => {
    let worker: Worker;
    try {
      worker = new Worker(new URL("./worker/spreadsheetWorker.ts", import.meta.url), { type: "module" });
    } catch (error) {
      return setSpreadsheet({ state: "failed", message: errorMessage(error) });
    }
    const post = (request: SpreadsheetWorkerRequest) => worker.postMessage(request);
    const ranges = new RangeRequests(post);

    function fail(message: string): void {
      worker.terminate();
      setSpreadsheet({ state: "failed", message });
    }

    worker.onerror = ({ message }) => fail(message);
    worker.onmessage = ({ data: answer }: MessageEvent<SpreadsheetWorkerResponse>) => {
      if (answer.type === "error") fail(answer.message);
      else if (answer.type === "loaded") setSpreadsheet({ state: "open", sheets: answer.sheets, shown: undefined });
      else if (ranges.accept(answer.id))
        setSpreadsheet((last) => (last.state === "open" ? { ...last, shown: answer } : last));
    };
    requests.current = ranges;
    post({ type: "load", url, ext });
    return () => worker.terminate();
  }, [url, ext]);

  const wantRange = useCallback((sheet: number, near: SheetCellRange, far: SheetCellRange) => {
    requests.current?.want(sheet, near, far);
  }, []);
  return { spreadsheet, wantRange };
}
