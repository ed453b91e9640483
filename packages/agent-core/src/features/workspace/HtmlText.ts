/** As browsers draw them where the page doesn't say otherwise. */
const BLOCK =
  /^(address|article|aside|blockquote|body|br|caption|center|dd|details|dialog|div|dl|dt|fieldset|figcaption|figure|footer|form|h[1-6]|header|hgroup|hr|legend|li|main|menu|nav|ol|optgroup|option|p|pre|search|section|select|summary|table|title|tr|ul)$/;
/** Within a line, but each in a box of its own. */
const BOX = /^(button|img|input|meter|object|progress|td|textarea|th)$/;
const EMPTY = /^(area|base|br|col|embed|hr|img|input|link|meta|param|source|track|wbr)$/;
/** They often end only where the next one begins. */
const UNENDED = /^(dd|dt|li|option|p)$/;
const STRUCK = /^(del|s|strike)$/;
const TABLE = /^(table|grid|treegrid)$/;
const SECTION = /^(thead|tbody|tfoot)$/;
const ROW = /^(tr|row)$/;
const CELL = /^(td|th|cell|gridcell|columnheader|rowheader)$/;
/** As far as merged cells count: a page that is made to hang could ask for any number. */
const MOST_COLUMNS = 50;

type Attributes = ReadonlyMap<string, string>;

interface Row {
  /** For each column, how many rows a merged cell still covers. */
  before: number[];
  after: number[];
  /** At which the next cell stands, unless that is covered. */
  column: number;
  cells: number;
  hasTable: boolean;
  /** Among the pieces, each that ends a line within a cell. */
  breaks: number[];
}

/** What the elements around a text say of it. */
interface Place {
  table?: { covered: number[] };
  row?: Row;
  rowAt?: number;
  /** Only within a cell. */
  column?: number;
  cellAt?: number;
  isStruck?: boolean;
  isRaised?: boolean;
  isHidden?: boolean;
  /** Its blanks and line ends count. */
  isKept?: boolean;
}

/** Puts down the text of a page as its tags come. It only knows what they say: nothing of style sheets. */
export class HtmlText {
  private readonly pieces: string[] = [];
  private readonly rows: Row[] = [];
  /** Of the open elements that say something, with how many of that name were open around each. */
  private readonly places: { name: string; depth: number; place: Place }[] = [{ name: "", depth: 0, place: {} }];
  private readonly placesByName = new Map<string, number[]>();
  private readonly counts = new Map<string, number>();
  private link = { address: "", from: 0 };
  private last: { place: Place; text: string } = { place: {}, text: "" };
  /** What has come since the last text. */
  private gap = "";
  private tags: "" | "into" | "out of" | "beside" = "";

  addText(text: string): void {
    const { isKept, column } = this.place;
    // Price lists in plain text, too.
    const lines = isKept && column === undefined ? text.split(/\r?\n/) : [text.replace(/\s+/g, " ")];
    for (const [index, line] of lines.entries()) {
      if (index > 0) this.gap = "\n";
      const words = isKept ? line.trimEnd() : line.trim();
      if (/^\s/.test(line) && !isKept) this.gap ||= " ";
      if (words) this.write(words);
      if (words && /\s$/.test(line)) this.gap = " ";
    }
  }

  startElement(name: string, attributes: Attributes): void {
    this.tags = /^(out|beside)/.test(this.tags) ? "beside" : "into";
    if (BLOCK.test(name)) this.gap = "\n";
    else if (BOX.test(name)) this.gap ||= " ";
    if (EMPTY.test(name)) return;
    if (UNENDED.test(name)) this.leave(this.placesByName.get(name)?.at(-1));
    const place = this.placeIn(name, attributes);
    const depth = this.counts.get(name) ?? 0;
    this.counts.set(name, depth + 1);
    if (!place) return;
    const ofName = this.placesByName.get(name) ?? [];
    this.placesByName.set(name, ofName);
    ofName.push(this.places.length);
    this.places.push({ name, depth, place: { ...this.place, ...place } });
  }

  endElement(name: string): void {
    this.tags = this.tags === "beside" ? "beside" : "out of";
    if (BLOCK.test(name)) this.gap = "\n";
    else if (BOX.test(name)) this.gap ||= " ";
    const depth = (this.counts.get(name) ?? 0) - 1;
    if (depth < 0) return;
    this.counts.set(name, depth);
    const at = this.placesByName.get(name)?.at(-1);
    if (at !== undefined && depth <= (this.places[at]?.depth ?? 0)) this.leave(at);
  }

  startLink(address: string): void {
    this.endLink();
    this.link = { address, from: this.pieces.length };
  }

  endLink(): void {
    const { address, from } = this.link;
    if (!address) return;
    if (this.pieces.length > from) this.pieces.push(` <${address}>`);
    else this.write(`<${address}>`);
    this.link.address = "";
  }

  end(): string {
    this.mark("", {});
    // A page that is laid out by a table keeps its lines.
    for (const { cells, hasTable, breaks } of this.rows) {
      if (cells > 1 && !hasTable) for (const at of breaks) this.pieces[at] = " / ";
    }
    return this.pieces.join("").trimStart();
  }

  private get place(): Place {
    return this.places.at(-1)?.place ?? {};
  }

  private write(text: string): void {
    const { place } = this;
    this.mark(this.gapBefore(text, place), place);
    this.pieces.push(text);
    this.last = { place, text };
    this.gap = "";
    this.tags = "";
  }

  /** An old price, say. In a table, each cell of a row that is struck out tells it. */
  private mark(gap: string, { isStruck = false, isHidden = false }: Place): void {
    const { last } = this;
    const { isStruck: wasStruck = false, isHidden: wasHidden = false } = last.place;
    const goesOn = isStruck && wasStruck && isHidden === wasHidden && !/[\n|]/.test(gap);
    if (wasStruck && !goesOn) this.pieces.push("~~");
    if (wasHidden && !isHidden) this.pieces.push("]");
    if (gap === "\n" && this.place.column !== undefined) this.place.row?.breaks.push(this.pieces.length);
    this.pieces.push(gap);
    // A script may show it soon.
    if (isHidden && !wasHidden) this.pieces.push("[hidden at first: ");
    if (isStruck && !goesOn) this.pieces.push("~~");
  }

  private gapBefore(text: string, { row, column, isRaised }: Place): string {
    const { place: before, text: textBefore } = this.last;
    if (column !== undefined && (row !== before.row || before.column === undefined)) {
      return `\n${"| ".repeat(column + 1)}`;
    }
    if (column !== before.column) return column === undefined ? "\n" : `${" |".repeat(column - (before.column ?? 0))} `;
    if (this.gap || !this.tags) return this.gap;
    // Cents: nothing else tells 13 and 49 from 1349.
    if (/\d$/.test(textBefore) && /^\d/.test(text)) return isRaised && !before.isRaised ? "^" : " ";
    // Some pages put each part of a price, also its point, into an element of its own.
    return this.tags === "beside" && !/^[.,]/.test(text) && !/^[.,]$/.test(textBefore) ? " " : "";
  }

  /** What the element says of all that is in it. */
  private placeIn(name: string, attributes: Attributes): Place | undefined {
    const style = attributes.get("style") ?? "";
    const own: Place = {
      ...((STRUCK.test(name) || style.includes("line-through")) && { isStruck: true }),
      ...((attributes.has("hidden") || /display\s*:\s*none/i.test(style)) && { isHidden: true }),
      ...(name === "sup" && { isRaised: true }),
      ...(name === "pre" && { isKept: true }),
      ...this.partOfTable((kind) => kind.test(name) || kind.test(attributes.get("role") ?? ""), attributes),
    };
    return Object.keys(own).length > 0 ? own : undefined;
  }

  private partOfTable(isA: (kind: RegExp) => boolean, attributes: Attributes): Place | undefined {
    const outsideOfRows = { row: undefined, rowAt: undefined, column: undefined, cellAt: undefined };
    if (isA(TABLE)) {
      if (this.place.row) this.place.row.hasTable = true;
      return { ...outsideOfRows, table: { covered: [] } };
    }
    if (isA(SECTION) || isA(ROW)) this.leave(this.place.rowAt);
    const { table = { covered: [] } } = this.place;
    if (isA(SECTION)) table.covered = [];
    if (isA(ROW)) {
      const before = table.covered;
      table.covered = before.map((rows) => rows - 1);
      const row = { before, after: table.covered, column: 0, cells: 0, hasTable: false, breaks: [] };
      this.rows.push(row);
      return { ...outsideOfRows, row, rowAt: this.places.length };
    }
    if (!isA(CELL)) return undefined;
    this.leave(this.place.cellAt);
    const { row } = this.place;
    return row && { column: columnIn(row, attributes), cellAt: this.places.length };
  }

  private leave(at = this.places.length): void {
    while (this.places.length > at) {
      const { name, depth } = this.places.pop() ?? { name: "", depth: 0 };
      this.placesByName.get(name)?.pop();
      this.counts.set(name, depth);
    }
  }
}

function columnIn(row: Row, attributes: Attributes): number {
  const numberOf = (name: string) => Number(attributes.get(name) ?? attributes.get(`aria-${name}`) ?? 1);
  let { column } = row;
  while ((row.before[column] ?? 0) > 0) column++;
  const told = numberOf("colindex") - 1;
  if (told > column && told < MOST_COLUMNS) column = told;
  const end = Math.max(column + 1, Math.min(column + numberOf("colspan"), MOST_COLUMNS) || 0);
  const covers = (numberOf("rowspan") || Number.POSITIVE_INFINITY) - 1;
  for (let covered = column; covered < Math.min(end, MOST_COLUMNS); covered++) row.after[covered] = covers;
  row.column = end;
  row.cells++;
  return column;
}
