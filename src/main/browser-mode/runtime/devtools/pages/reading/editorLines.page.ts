/**
 * What a text editor holds, each line once. The browser's own `innerText` puts an empty line between paragraphs, and typed
 * back, each would become a paragraph more.
 */
export function editorLines(editor: Element): string {
  const lines = [""];
  /** Also of an empty one, which holds a mere break. */
  let hasContent = false;
  const endLine = () => {
    if (hasContent) lines.push("");
    hasContent = false;
  };
  const add = (text: string) => {
    lines[lines.length - 1] += text;
    hasContent = true;
  };
  const read = (element: Element) => {
    const { display, whiteSpaceCollapse } = getComputedStyle(element);
    if (display === "none") return;
    const isBlock = !/^(inline|contents|ruby)/.test(display);
    if (isBlock) endLine();
    for (const node of element.childNodes) {
      if (node instanceof HTMLBRElement) {
        add("");
        endLine();
      } else if (node instanceof Element) read(node);
      else if (node instanceof Text) {
        const text = whiteSpaceCollapse === "collapse" ? node.data.replace(/[ \t\n]+/g, " ") : node.data;
        // What stands between two paragraphs of the source isn't shown.
        if (hasContent || /[^ \t\n]/.test(text)) add(text);
      }
    }
    if (isBlock) endLine();
  };
  read(editor);
  return lines.join("\n").replace(/\n$/, "");
}
