/**
 * All that could name an address, or spell it by escapes, other than the data that the library writes, and the tab and the
 * blank that it puts behind a list's number.
 */
const CALLS = /url\((?!data:[^"'()\\\s]*\))|(?:image-set|src)\(|@import|\\(?!9|a0)/gi;

/** Bullets and ticks that office programs take from their symbol fonts, which only their own systems have. */
const SYMBOLS: Record<string, string> = {
  "\uF06C": "●",
  "\uF06E": "■",
  "\uF06F": "□",
  "\uF071": "❑",
  "\uF075": "◆",
  "\uF076": "❖",
  "\uF0A7": "▪",
  "\uF0A8": "◻",
  "\uF0B7": "•",
  "\uF0D8": "➢",
  "\uF0E0": "→",
  "\uF0FC": "✓",
  "\uF0FE": "☑",
};

/**
 * A document's styles without what would call another computer: opening a file must not tell its sender. The library
 * puts some values into its style sheet as they stand in the file.
 */
export const withoutRemoteParts = (css: string) => css.replace(CALLS, " ");

export function readableSymbols(text: string): string {
  return text.replace(/[\uF020-\uF0FF]/g, (symbol) => SYMBOLS[symbol] ?? symbol);
}

/** Before the library's elements come into the page. */
export function tidyDocument(nodes: readonly Node[]): void {
  for (const node of nodes) {
    if (!(node instanceof Element)) continue;
    for (const element of [node, ...node.querySelectorAll("style, [style], [fill], [stroke]")]) {
      for (const name of ["style", "fill", "stroke"]) {
        const value = element.getAttribute(name);
        if (value) element.setAttribute(name, withoutRemoteParts(value));
      }
      if (element.matches("style")) element.textContent = readableSymbols(withoutRemoteParts(element.textContent));
    }
    const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) texts.currentNode.nodeValue = readableSymbols(texts.currentNode.nodeValue ?? "");
  }
}
