/** The lines of Markdown from where the selection begins to where it ends, though most of them aren't in the page. */
export function selectedSource(source: string, box: HTMLElement, selected: Range): string {
  const drawn = [...box.querySelectorAll<HTMLElement>("[data-source]")].filter((it) => selected.intersectsNode(it));
  const placesAt = (end: Node, outermost: HTMLElement | undefined) => {
    const element = end instanceof Element ? end : end.parentElement;
    // Ctrl+A also takes what isn't drawn at either end.
    if (!box.contains(end) || !element?.closest("[data-index]")) return [];
    const { dataset } = element.closest<HTMLElement>("[data-source]") ?? outermost ?? box;
    return dataset.source?.split(" ").map(Number) ?? [];
  };
  const [start = 0] = placesAt(selected.startContainer, drawn[0]);
  const [, end = source.length] = placesAt(selected.endContainer, drawn.at(-1));
  const lineEnd = source.indexOf("\n", end);
  return source.slice(start && source.lastIndexOf("\n", start - 1) + 1, lineEnd < 0 ? undefined : lineEnd);
}
