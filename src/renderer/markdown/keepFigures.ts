import { listNumbers } from "@korvane/protocol";

interface MarkdownNode {
  position: { start: { offset: number } };
  data?: { hProperties: { value: number | undefined } };
  children?: MarkdownNode[];
  /** Of a list. */
  ordered?: boolean;
  /** Of a table. It has as many columns as this has places. */
  align?: unknown[];
}

/** Markdown would number a list anew from its first item, and leave out a row's cells beyond those of the heading. */
export function keepFigures() {
  return (root: MarkdownNode, source: unknown) => keepFiguresIn(root, String(source));
}

function keepFiguresIn({ children = [], ordered, align }: MarkdownNode, source: string): void {
  const written = (item: MarkdownNode) => Number.parseInt(source.slice(item.position.start.offset), 10);
  const numbers = ordered && listNumbers(children.map(written));
  for (const [index, child] of children.entries()) {
    if (numbers) child.data = { hProperties: { value: numbers[index] } };
    if (align) align.length = Math.max(align.length, filledCellsOf(child));
    keepFiguresIn(child, source);
  }
}

function filledCellsOf({ children = [] }: MarkdownNode): number {
  return children.findLastIndex((cell) => cell.children?.length) + 1;
}
