/** The lines of Markdown from where the selection begins to where it ends, though most of them aren't in the page. */
export function selectedSource(source: string, { startContainer, endContainer }: Range): string {
  const [start = 0] = placesOf(startContainer);
  const [, end = source.length] = placesOf(endContainer);
  const lineEnd = source.indexOf("\n", end);
  return source.slice(start && source.lastIndexOf("\n", start - 1) + 1, lineEnd < 0 ? undefined : lineEnd);
}

/** Where the element around it begins and ends in the source. */
function placesOf(node: Node): number[] {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest<HTMLElement>("[data-source]")?.dataset.source?.split(" ").map(Number) ?? [];
}
