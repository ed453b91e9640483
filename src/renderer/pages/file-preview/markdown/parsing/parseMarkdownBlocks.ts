import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import { unified } from "unified";
import { chineseSyntax, extendedSyntax } from "../../../../markdown/markdownSyntax.ts";
import { safeHtmlSteps } from "../../../../markdown/safeHtmlSteps.ts";
import { ID_PREFIX, type MarkdownNode, plainTextOf, withoutBlanks } from "../markdownTree.ts";
import { cutIntoPieces } from "./cutIntoPieces.ts";

export interface BlockBatch {
  /** The number of its first block. It replaces whatever came from there on before. */
  from: number;
  blocks: MarkdownNode[];
  isLast: boolean;
}

/** A few screens. */
const PIECE_LENGTH = 6000;
const FOOTNOTE = /^\[\^[^\]\n]+\]:/m;

/** The document's blocks as sanitized trees, first blocks first. */
export function* parseMarkdownBlocks(source: string, pieceLength = PIECE_LENGTH): Generator<BlockBatch> {
  const processor = unified()
    .use(remarkParse)
    .use([...chineseSyntax.remarkPluginsBefore, ...extendedSyntax, ...chineseSyntax.remarkPluginsAfter])
    .use(remarkRehype, { allowDangerousHtml: true })
    .use(safeHtmlSteps());

  function parse(text: string, start: number, headingIds: HeadingIds): MarkdownNode[] {
    const blocks = withoutBlanks(processor.runSync(processor.parse(text), text).children as MarkdownNode[]);
    for (const block of blocks) finish(block, start, headingIds);
    return blocks;
  }

  const { pieces, linkDefinitions } = cutIntoPieces(source, pieceLength);
  const definitions = linkDefinitions && `${linkDefinitions}\n`;
  const headingIds: HeadingIds = new Map();
  let from = 0;
  for (const piece of pieces) {
    const isLast = piece === pieces.at(-1);
    const wanted = piece.text.includes("]") ? definitions : "";
    const blocks = parse(wanted + piece.text, piece.start - wanted.length, headingIds);
    yield { from, blocks, isLast };
    from += blocks.length;
    // Footnotes are numbered and gathered across the whole text, which takes the place of its first piece.
    if (piece.start === 0 && !isLast && FOOTNOTE.test(source))
      return yield { from: 0, blocks: parse(source, 0, new Map()), isLast: true };
  }
}

/** How often each has been given out. */
type HeadingIds = Map<string, number>;

/** Names the headings, and trades each position for the places in the whole source, which are far less to post. */
function finish(node: MarkdownNode, pieceStart: number, headingIds: HeadingIds): void {
  const { start, end } = node.position ?? {};
  if (node.type === "element" && start?.offset !== undefined && end?.offset !== undefined)
    node.properties.dataSource = [start.offset, end.offset].map((offset) => pieceStart + offset);
  delete node.position;
  if (node.type !== "element") return;
  if (/^h[1-6]$/.test(node.tagName)) node.properties.id ??= headingIdOf(plainTextOf(node), headingIds);
  for (const child of node.children) finish(child, pieceStart, headingIds);
}

/** As tables of contents expect it: "Q3: sales" is "q3-sales", and a second one "q3-sales-1". */
function headingIdOf(title: string, given: HeadingIds): string {
  const slug = title
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_ -]/gu, "")
    .replaceAll(" ", "-");
  const earlier = given.get(slug) ?? 0;
  given.set(slug, earlier + 1);
  return ID_PREFIX + (earlier ? `${slug}-${earlier}` : slug);
}
