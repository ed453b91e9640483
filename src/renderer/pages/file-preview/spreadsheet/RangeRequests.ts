import type { RangeRequest, SheetCellRange } from "./sheetMessages.ts";

interface SheetRange {
  sheet: number;
  range: SheetCellRange;
}

/** Asks for cells while the reader scrolls: one request at a time, and behind it only the newest wish. */
export class RangeRequests {
  #lastId = 0;
  /** What must be there now. */
  #wanted: SheetRange | undefined;
  /** What is shown. */
  #applied: SheetRange | undefined;
  #inFlight: RangeRequest | undefined;
  #queued: RangeRequest | undefined;

  constructor(private readonly post: (request: RangeRequest) => void) {}

  /** `near` must be there; when it isn't, the wider `far` is asked for, so that scrolling on finds it. */
  want(sheet: number, near: SheetCellRange, far: SheetCellRange): void {
    this.#wanted = { sheet, range: near };
    this.#queued = undefined;
    if (rangeContains(this.#applied, this.#wanted) || rangeContains(this.#inFlight, this.#wanted)) return;
    const request: RangeRequest = { type: "range", id: ++this.#lastId, sheet, range: far };
    if (this.#inFlight) this.#queued = request;
    else this.#send(request);
  }

  /** Whether the answer is to be shown. It isn't when the reader is back where the shown cells suffice. */
  accept(id: number): boolean {
    if (id !== this.#inFlight?.id) return false;
    const isNews = !rangeContains(this.#applied, this.#wanted);
    if (isNews) this.#applied = this.#inFlight;
    this.#inFlight = undefined;
    if (this.#queued) this.#send(this.#queued);
    this.#queued = undefined;
    return isNews;
  }

  #send(request: RangeRequest): void {
    this.#inFlight = request;
    this.post(request);
  }
}

function rangeContains(outer: SheetRange | undefined, inner: SheetRange | undefined): boolean {
  if (!outer || !inner || outer.sheet !== inner.sheet) return false;
  const [a, b] = [outer.range, inner.range];
  return (
    a.rowStart <= b.rowStart && a.rowEnd >= b.rowEnd && a.columnStart <= b.columnStart && a.columnEnd >= b.columnEnd
  );
}
