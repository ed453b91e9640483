// biome-ignore-all lint/performance/useDomNodeTextContent: only what is shown is copied
import { takeWhile } from "es-toolkit";
import { cellsByRow } from "#shared/cellsByRow.page.ts";

export interface Copied {
  text: string;
  html: string;
}

/** Put into the page once more, they would load, or take the choice from the radio button that the user has set. */
const LIVE = "iframe, audio, video, select, textarea, input:not([type=checkbox])";
/** What a mail or a spreadsheet understands. Our style sheets are missing there. */
const ATTRIBUTES = ["href", "src", "alt", "start", "value", "colspan", "rowspan"];
const STYLES = {
  table: "border-collapse: collapse",
  "td, th": "border: 1px solid #ccc; padding: 4px 8px",
  // Else a spreadsheet begins a new row at it.
  ":is(td, th) br": "mso-data-placement: same-cell",
};

/**
 * A selection with lists, tables or lines. The browser's text lacks the marks, the ticks and the empty cells that begin a
 * row, and in its HTML the lines run together. Undefined for all else, which the browser copies well.
 */
export function copiedAsShown(selected: Range): Copied | undefined {
  const range = withoutBareEnds(selected);
  const common = range.commonAncestorContainer;
  const isSelected = (node: Node | undefined) => node !== undefined && range.intersectsNode(node);
  const texts = textsIn(common).filter(isSelected);
  const [first] = texts;
  const item = elementOf(first)?.closest("li");
  const before = range.startContainer === first ? first?.data.slice(0, range.startOffset) : "";
  const isCut = item && (before?.trim() || textsIn(item)[0] !== first);
  // Who drags from the first letter leaves out the tick before it.
  if (item && !isCut && common.contains(item.parentElement)) range.setStart(item, 0);

  let part: Node = range.cloneContents();
  let place = elementOf(common);
  for (; place?.matches("table, thead, tbody, tr, ol, ul, pre, pre > code"); place = place.parentElement) {
    const shell = place.cloneNode();
    shell.appendChild(part);
    part = shell;
  }
  const root = document.createElement("div");
  root.append(part);
  const hasMarks = root.querySelector("li") && texts.some(isListed);
  if (!place || !(hasMarks || root.querySelector("tr, pre") || texts.some(hasLines))) return undefined;

  const [row, nextRow] = root.querySelectorAll("tr");
  if (row && nextRow) {
    // Who drags from the first heading leaves out the corner before it.
    const cells = [...cellsByRow(place)].find(([it]) => isSelected(it))?.[1] ?? [];
    row.prepend(...takeWhile(cells, (cell) => !isSelected(cell)).map(() => document.createElement("td")));
  }
  if (isCut) elementOf(textsIn(root)[0])?.closest("li")?.setAttribute("data-mark", "");
  return readAsShown(root, place);
}

/** What stands detached, as it would read in this place. */
export function readAsShown(root: HTMLElement, place: Element): Copied {
  for (const element of root.querySelectorAll(LIVE)) element.remove();
  Object.assign(root.style, { position: "fixed", opacity: 0 });
  place.append(root);
  try {
    const styleOf = (node: Node) => getComputedStyle(elementOf(node) ?? root);
    const parts = [...root.querySelectorAll<HTMLElement>("*")];
    const isHidden = ({ display, visibility }: CSSStyleDeclaration) => display === "none" || visibility === "hidden";
    for (const hidden of parts.filter((part) => isHidden(styleOf(part)))) hidden.remove();
    for (const text of textsIn(root).filter((it) => styleOf(it).userSelect === "none")) text.remove();
    // Of a long text, only the part in view would be read.
    for (const it of parts.filter((part) => styleOf(part).contentVisibility === "auto"))
      it.style.contentVisibility = "visible";
    for (const box of root.querySelectorAll<HTMLInputElement>(":scope li input[type=checkbox]")) {
      box.closest("li")?.setAttribute("data-mark", box.checked ? "☑ " : "☐ ");
      (box.closest("label") ?? box).remove();
    }
    for (const text of textsIn(root).filter(hasLines))
      text.replaceWith(
        ...text.data.split("\n").flatMap((line, index) => (index ? [document.createElement("br"), line] : line)),
      );
    for (const item of root.querySelectorAll("li")) item.dataset.mark ??= markOf(item);
    for (const lineBreak of root.querySelectorAll("pre br")) lineBreak.replaceWith("\n");
    const lines = [...root.querySelectorAll("pre > :not(:last-child), pre > code > :not(:last-child)")];
    for (const line of lines.filter((it) => styleOf(it).display === "block" && !it.textContent.endsWith("\n")))
      line.append("\n");
    for (const code of root.querySelectorAll("pre > code, pre:not(:has(> code))"))
      code.textContent = `${code.textContent}`;
    return { html: htmlOf(root.cloneNode(true) as HTMLElement), text: textOf(root) };
  } finally {
    root.remove();
  }
}

function htmlOf(root: HTMLElement): string {
  for (const element of root.querySelectorAll<HTMLElement>("*")) {
    const { mark = "" } = element.dataset;
    const { textAlign } = element.style;
    for (const { name } of [...element.attributes]) if (!ATTRIBUTES.includes(name)) element.removeAttribute(name);
    if (element.matches("td, th")) element.setAttribute("align", textAlign || "left");
    // Bullets and numbers are the list's own.
    if (element.matches("li") && !/^[•\d]/.test(mark)) {
      putBefore(textsIn(element)[0], mark);
      element.style.listStyle = "none";
    }
    if (element.matches("svg, button, input")) element.replaceWith(element.innerText ?? "");
  }
  for (const [selector, style] of Object.entries(STYLES)) {
    for (const element of root.querySelectorAll(selector)) element.setAttribute("style", style);
  }
  return root.innerHTML;
}

function textOf(root: HTMLElement): string {
  for (const paragraph of root.querySelectorAll(":is(li, td, th) p")) {
    const line = document.createElement("div");
    line.append(...paragraph.childNodes);
    paragraph.replaceWith(line);
  }
  for (const item of root.querySelectorAll("li")) {
    const words = textsIn(item)[0];
    if (!words || elementOf(words)?.closest("li") !== item) continue;
    const mark = document.createElement("span");
    mark.style.whiteSpace = "pre";
    mark.textContent = indentIn(root, item) + item.dataset.mark;
    putBefore(words, mark);
  }
  for (const table of root.querySelectorAll("table")) {
    const rows = [...cellsByRow(table).values()];
    const lines = document.createElement("div");
    lines.style.whiteSpace = "pre";
    lines.textContent = rows.map((cells) => cells.map(cellTextOf).join("\t")).join("\n");
    table.replaceWith(lines);
  }
  return root.innerText.replace(/^\n+|\n+$/g, "");
}

/** As spreadsheets write and read it. */
function cellTextOf(cell: Element | undefined): string {
  const text = (cell as HTMLElement | undefined)?.innerText.trim() ?? "";
  return /[\t\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

function putBefore(words: Text | undefined, mark: string | Node): void {
  if (words) words.data = words.data.trimStart();
  words?.before(mark);
}

function indentIn(root: Element, item: Element): string {
  const above = item.parentElement?.closest("li");
  if (!above || !root.contains(above)) return "";
  return indentIn(root, above) + (above.dataset.mark ? "  " : "");
}

function markOf(item: HTMLLIElement): string {
  const list = item.parentElement;
  if (getComputedStyle(item).listStyleType === "none") return "";
  if (!(list instanceof HTMLOListElement)) return "• ";
  return `${item.value || list.start + [...list.children].indexOf(item)}. `;
}

/** Most pages lay out their rows as list items, too. Those the browser copies well. */
function isListed(text: Text): boolean {
  const item = elementOf(text)?.closest("li");
  return Boolean(item && (markOf(item) || item.querySelector("[type=checkbox]")));
}

/** A selection that reaches to the edge of a neighbour, as that of a triple click does, has nothing of it. */
function withoutBareEnds(selected: Range): Range {
  const range = selected.cloneRange();
  const common = range.commonAncestorContainer;
  const lengthOf = (node: Node) => (node.nodeValue ?? node.childNodes).length;
  while (range.startContainer !== common && range.startOffset === lengthOf(range.startContainer))
    range.setStartAfter(range.startContainer);
  while (range.endContainer !== common && range.endOffset === 0) range.setEndBefore(range.endContainer);
  return range;
}

/** Only our style sheets keep them: elsewhere they would become spaces. */
function hasLines(text: Text): boolean {
  const around = elementOf(text);
  return (
    text.data.includes("\n") &&
    around?.closest("pre") === null &&
    getComputedStyle(around).whiteSpaceCollapse !== "collapse"
  );
}

function textsIn(root: Node): Text[] {
  const texts = root instanceof Text ? [root] : [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) if (walker.currentNode.nodeValue?.trim()) texts.push(walker.currentNode as Text);
  return texts;
}

function elementOf(node: Node | undefined): Element | null {
  return node instanceof Element ? node : (node?.parentElement ?? null);
}
