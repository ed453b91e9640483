interface Letter {
  letter: string;
  place: [Node, number];
}

/**
 * What a text editor holds, each line once. The browser's own `innerText` puts an empty line between paragraphs, and typed
 * back, each would become a paragraph more.
 */
export function editorLines(editor: Element): string {
  const letters = lettersIn(editor).map(({ letter }) => letter);
  return letters.join("").replace(/\n$/, "");
}

/** Selects what has to change for the editor to hold the text, and gives what is to be typed there. The rest keeps its looks. */
export function selectChange(editor: Element, text: string): string {
  const held = lettersIn(editor);
  const wanted = [...text, "\n"];
  const isKept = (at: number) => held.at(at)?.letter === wanted.at(at);
  const shorter = Math.min(held.length, wanted.length);
  let [before, after] = [0, 1];
  while (before < shorter - 1 && isKept(before)) before++;
  while (after < shorter - before && isKept(-1 - after)) after++;
  // Typing nothing would change nothing, and where nothing gives way, many editors leave it to the browser, which breaks lines.
  if (before + after === shorter) {
    if (after > 1 && (before === 0 || held[before - 1]?.letter === "\n")) after--;
    else if (before > 0) before--;
  }
  const [from, to] = [held[before], held[held.length - after]];
  if (from && to) getSelection()?.setBaseAndExtent(...from.place, ...to.place);
  else getSelection()?.selectAllChildren(editor);
  return wanted.slice(before, wanted.length - after).join("");
}

/** With the end of each line. */
function lettersIn(editor: Element): Letter[] {
  const letters: Letter[] = [];
  /** Also of an empty line, which holds a mere break. */
  let hasContent = false;
  let end: Letter["place"] = [editor, 0];
  const endLine = () => {
    if (hasContent) letters.push({ letter: "\n", place: end });
    hasContent = false;
  };
  const read = (element: Element) => {
    const { display, whiteSpaceCollapse } = getComputedStyle(element);
    // Beside each paragraph, many editors have one for dragging it.
    if (display === "none" || element.matches("button, [role=button]")) return;
    const isBlock = !/^(inline|contents|ruby)/.test(display);
    if (isBlock) endLine();
    // Many editors keep an unseen letter in an empty line.
    const [parts, blank] =
      whiteSpaceCollapse === "collapse" ? [/[ \t\n]+|[^\u200b\ufeff]/gu, " "] : [/[^\u200b\ufeff]/gu, "$&"];
    for (const [at, node] of element.childNodes.entries()) {
      if (node instanceof HTMLBRElement) {
        if (!hasContent) end = [element, at];
        hasContent = true;
        endLine();
      } else if (node instanceof Element) read(node);
      // What stands between two paragraphs of the source isn't shown.
      else if (node instanceof Text && (hasContent || /[^ \t\n]/.test(node.data))) {
        for (const { 0: part, index } of node.data.matchAll(parts)) {
          letters.push({ letter: part.replace(/[ \t\n]+/, blank), place: [node, index] });
        }
        end = [node, node.data.length];
        hasContent = true;
      }
    }
    if (isBlock) endLine();
  };
  read(editor);
  endLine();
  return letters;
}
