interface SourcePiece {
  start: number;
  text: string;
}

const FENCE = /^\s*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,}(?=[^`]*$)|~{3,})(.*)/s;
const LIST_ITEM_OR_INDENT = /^(\s|([-*+]|\d+[.)])\s)/;
const CONTAINER_TAG = /<(\/?)(?:details|div|table|blockquote|section|pre|ul|ol|dl|script|style)(?=[\s>])|<!--|(-->)/gi;
const LINK_DEFINITION = /^ {0,3}\[[^\]^][^\]]*\]:\s*\S+(\s+["'(].*["')])?\s*$/;

/**
 * Cuts Markdown into pieces of at least `length` that can be parsed apart: between blocks, never in a list, in code or
 * in HTML. A link may be defined in another piece than it is used in, so the definitions come too.
 */
export function cutIntoPieces(source: string, length: number): { pieces: SourcePiece[]; linkDefinitions: string } {
  const starts = [0];
  let linkDefinitions = "";
  let fence: string | undefined;
  let openTags = 0;
  let followsBlank = false;
  let offset = 0;
  for (const line of source.split("\n")) {
    const isBlank = line.trim() === "";
    const beginsBlock = followsBlank && !isBlank && !fence && openTags === 0 && !LIST_ITEM_OR_INDENT.test(line);
    if (beginsBlock && offset - (starts.at(-1) ?? 0) >= length) starts.push(offset);

    const [, marks, afterMarks] = FENCE.exec(line) ?? [];
    if (fence) {
      if (marks?.startsWith(fence) && !afterMarks?.trim()) fence = undefined;
    } else if (marks) fence = marks;
    else if (LINK_DEFINITION.test(line)) linkDefinitions += `${line}\n`;
    else if (openTags > 0 || line.trimStart().startsWith("<")) {
      for (const [, closes, endsComment] of line.matchAll(CONTAINER_TAG))
        openTags = Math.max(0, openTags + (closes || endsComment ? -1 : 1));
    }
    followsBlank = isBlank;
    offset += line.length + 1;
  }
  const pieces = starts.map((start, index) => ({ start, text: source.slice(start, starts[index + 1]) }));
  return { pieces, linkDefinitions };
}
