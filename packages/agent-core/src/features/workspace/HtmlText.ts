import { TableColumns } from "@korvane/protocol";
import type { HtmlReader } from "@korvane/protocol/html";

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
const TABLE_PART = /^(table|thead|tbody|tfoot|tr|td|th)$/;
/** As far as merged cells count: a page that is made to hang could ask for any number. */
const MOST_COLUMNS = 50;
/** As in browsers. */
const MOST_DEPTH = 512;

type Attributes = ReadonlyMap<string, string>;

interface Row {
  cells: number;
  hasTable: boolean;
  /** Among the pieces, each that ends a line within a cell. */
  breaks: number[];
}

/** What the elements around a text say of it. */
interface Place {
  /** Of the table's section. */
  columns?: TableColumns;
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
export class HtmlText implements HtmlReader {
  private readonly pieces: string[] = [];
  private readonly rows: Row[] = [];
  private readonly open: { name: string; isBlock: boolean; place: Place }[] = [];
  private link = { address: "", from: 0 };
  private last: { place: Place; text: string } = { place: {}, text: "" };
  /** What has come since the last text. */
  private gap = "";
  private hasTags = false;

  /** Of a link without an address for the reader, `addressOf` gives "". */
  constructor(private readonly addressOf: (href: string) => string) {}

  addText(text: string): void {
    const { isKept, column } = this.place;
    // Price lists in plain text, too.
    const isPlain = isKept && column === undefined;
    for (const [index, line] of (isPlain ? text.split(/\r?\n/) : [text]).entries()) {
      if (index > 0) this.gap = "\n";
      const words = line.trim();
      const start = words ? line.indexOf(words) : line.length;
      const addBlank = (blank: string) => {
        if (isPlain) this.gap += blank;
        else if (blank) this.gap ||= " ";
      };
      addBlank(line.slice(0, start));
      if (!words) continue;
      this.write(isPlain ? words : words.replace(/\s+/g, " "));
      addBlank(line.slice(start + words.length));
    }
  }

  startElement(name: string, attributes: Attributes): void {
    const isBlock = this.noteTag(name);
    if (EMPTY.test(name)) return;
    if (UNENDED.test(name)) {
      // As in browsers: a paragraph ends with the item that it stands in.
      const block = this.open.findLastIndex((it) => it.isBlock && (it.name !== "p" || name === "p"));
      if (this.open[block]?.name === name) this.leave(block);
    }
    const own = this.placeIn(name, attributes);
    const place = own ? { ...this.place, ...own } : this.place;
    if (this.open.length < MOST_DEPTH) this.open.push({ name, isBlock, place });
    if (name === "a") this.startLink(this.addressOf(attributes.get("href") ?? ""));
  }

  endElement(name: string): void {
    if (name === "a") this.endLink();
    this.noteTag(name);
    // A stray end within a cell doesn't end what stands around the table.
    const from = TABLE_PART.test(name) ? 0 : (this.place.cellAt ?? 0);
    this.leave(this.open.findLastIndex((it, index) => index >= from && it.name === name));
  }

  private startLink(address: string): void {
    this.endLink();
    this.link = { address, from: this.pieces.length };
  }

  private endLink(): void {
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
    return this.open.at(-1)?.place ?? {};
  }

  private noteTag(name: string): boolean {
    const isBlock = BLOCK.test(name);
    if (isBlock) this.gap = "\n";
    else if (BOX.test(name)) this.gap ||= " ";
    // It only says where a long word may be wrapped.
    this.hasTags ||= name !== "wbr";
    return isBlock;
  }

  private write(text: string): void {
    const { place } = this;
    this.mark(this.gapBefore(text, place), place);
    this.pieces.push(text);
    this.last = { place, text };
    this.gap = "";
    this.hasTags = false;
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
    // Cents: nothing else tells 13 and 49 from 1349.
    const isFigure = this.hasTags && /\d$/.test(textBefore) && /^\d/.test(text);
    return this.gap || (isFigure ? (isRaised && !before.isRaised ? "^" : " ") : "");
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
      return { ...outsideOfRows, columns: new TableColumns(MOST_COLUMNS) };
    }
    if (isA(SECTION) || isA(ROW)) this.leave(this.place.rowAt);
    if (isA(SECTION)) return { ...outsideOfRows, columns: new TableColumns(MOST_COLUMNS) };
    if (isA(ROW)) {
      const { columns = new TableColumns(MOST_COLUMNS) } = this.place;
      columns.startRow();
      const row = { cells: 0, hasTable: false, breaks: [] };
      this.rows.push(row);
      return { ...outsideOfRows, columns, row, rowAt: this.open.length };
    }
    if (!isA(CELL)) return undefined;
    this.leave(this.place.cellAt);
    const { row, columns } = this.place;
    if (!row || !columns) return undefined;
    row.cells++;
    const spanOf = (way: string) => Number(attributes.get(`${way}span`) ?? attributes.get(`aria-${way}span`) ?? 1);
    return { column: columns.place(spanOf("col"), spanOf("row")), cellAt: this.open.length };
  }

  private leave(at = -1): void {
    if (at >= 0) this.open.splice(at);
  }
}
