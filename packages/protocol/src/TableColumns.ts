/**
 * Says in which column each cell of a table's section (`tbody`) stands. Where a merged cell covers a column there is none:
 * what stands behind it would otherwise move under another heading, a refund under the price.
 */
export class TableColumns {
  /** For how many more rows each column is covered. */
  private before: number[] = [];
  private after: number[] = [];
  private next = 0;
  private readonly most: number;
  /** Of all rows until now. */
  width = 0;

  /** Beyond `most` columns no cell is merged, as a few bytes could ask for a billion. */
  constructor(most = 1000) {
    this.most = most;
  }

  startRow(): void {
    this.before = this.after;
    this.after = this.before.map((rows) => rows - 1);
    this.next = 0;
  }

  /** The column, from 0, of the row's next cell. As in HTML, a row span of 0 reaches down to the section's end. */
  place(colSpan = 1, rowSpan = 1): number {
    const span = Math.max(1, Math.min(Math.trunc(colSpan) || 1, this.most - this.next));
    let column = this.next;
    for (let at = column; at < column + span; at++) if ((this.before[at] ?? 0) > 0) column = at + 1;
    this.next = column + span;
    const covers = rowSpan === 0 ? Number.POSITIVE_INFINITY : rowSpan - 1;
    for (let at = column; at < Math.min(this.next, this.most); at++) this.after[at] = covers;
    this.width = Math.max(this.width, this.next);
    return column;
  }

  /** The next cell says itself where it stands. */
  skipTo(column: number): void {
    this.next = column;
  }
}
