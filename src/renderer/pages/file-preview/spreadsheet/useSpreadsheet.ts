/*
 * Ties a worker to the url and turns its messages into React state. The effect starts the worker
 * and posts the load request; the loaded answer opens the state, and later range answers fill in
 * the cells if RangeRequests accepts them. Two refs carry the current queue and worker to the
 * callbacks, which therefore keep their identity between renders.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { reasonOf, type UnreadableReason } from "#shared/files/unreadable.ts";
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
  | { state: "failed"; reason: UnreadableReason };

/** Reads the workbook in a worker, which then answers for the cells near the window. */
export function useSpreadsheet(url: string) {
  const [spreadsheet, setSpreadsheet] = useState<Spreadsheet>({ state: "opening" });
  const requests = useRef<RangeRequests>(undefined);
  const running = useRef<{ worker: Worker; ended: AbortSignal }>(undefined);

  useEffect(() => {
    let worker: Worker;
    try {
      worker = new Worker(new URL("./worker/spreadsheetWorker.ts", import.meta.url), { type: "module" });
    } catch (error) {
      return setSpreadsheet({ state: "failed", reason: reasonOf(error) });
    }
    const post = (request: SpreadsheetWorkerRequest) => worker.postMessage(request);
    const ranges = new RangeRequests(post);
    const ending = new AbortController();
    // Failure and cleanup both end the worker through this signal, and readText listens to it as
    // well.
    ending.signal.addEventListener("abort", () => worker.terminate());

    function fail(reason: UnreadableReason): void {
      ending.abort();
      setSpreadsheet({ state: "failed", reason });
    }

    worker.onerror = () => fail("damaged");
    // This handler outlives the render that made it, so a range is merged through the updater
    // form, which sees the newest state. It changes nothing unless that state is open.
    worker.onmessage = ({ data: answer }: MessageEvent<SpreadsheetWorkerResponse>) => {
      if (answer.type === "error") fail(answer.reason);
      else if (answer.type === "loaded") setSpreadsheet({ state: "open", sheets: answer.sheets, shown: undefined });
      else if (ranges.accept(answer.id))
        setSpreadsheet((last) => (last.state === "open" ? { ...last, shown: answer } : last));
    };
    requests.current = ranges;
    running.current = { worker, ended: ending.signal };
    post({ type: "load", url });
    return () => ending.abort();
  }, [url]);

  const wantRange = useCallback((sheet: number, near: SheetCellRange, far: SheetCellRange) => {
    requests.current?.want(sheet, near, far);
  }, []);

  const readText = useCallback((sheet: number, range: SheetCellRange) => {
    const { port1: port, port2 } = new MessageChannel();
    const request: SpreadsheetWorkerRequest = { type: "text", sheet, range };
    return new Promise<string>((resolve, reject) => {
      port.onmessage = ({ data: text }) => (text === undefined ? reject() : resolve(text));
      // A terminated worker answers no more, so its end has to settle the promise.
      running.current?.ended.addEventListener("abort", reject);
      // Handing over port2 gives each reading its own channel, so texts need no id and don't pass
      // through worker.onmessage.
      running.current?.worker.postMessage(request, [port2]);
    });
  }, []);
  return { spreadsheet, wantRange, readText };
}
