interface MarkdownNode {
  type: string;
  value?: string;
  children?: MarkdownNode[];
}

/** A greeting, a signature and an address have a line each. Markdown would join them, and so would a copy. */
export function lineBreaks() {
  return (root: MarkdownNode) => keepLinesIn(root);
}

function keepLinesIn(parent: MarkdownNode): void {
  parent.children = parent.children?.flatMap((child, index, children) => {
    keepLinesIn(child);
    if (child.type !== "text") return child;
    const isNewLine = /^<br\b/i.test(children[index - 1]?.value ?? "");
    const text = (child.value ?? "").slice(isNewLine && child.value?.startsWith("\n") ? 1 : 0);
    const lines = text.split("\n").map((value) => ({ ...child, value }));
    return lines.flatMap((line, place) => (place > 0 ? [{ type: "break" }, line] : line));
  });
}
