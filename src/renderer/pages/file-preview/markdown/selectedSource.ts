/** Lists, code and tables draw only what is near the window. */
const DRAWN_IN_PART = "[data-preview-scroll]";

/**
 * The Markdown of what is selected, most of which may not be in the page. Undefined for a selection within one text: all
 * of that is there, and the browser copies its look as well.
 */
export function selectedSource(source: string, box: HTMLElement, selected: Range): string | undefined {
  const { commonAncestorContainer: common, startContainer, endContainer } = selected;
  const around = common instanceof HTMLElement ? common : common.parentElement;
  if (around?.dataset.source && !selected.cloneContents().querySelector(DRAWN_IN_PART)) return undefined;

  const texts = textsIn(box).flatMap((text) => {
    const from = text === startContainer ? selected.startOffset : 0;
    const to = text === endContainer ? selected.endOffset : text.length;
    return selected.intersectsNode(text) && from < to ? { text, from, to } : [];
  });
  const [first, last] = [texts[0], texts.at(-1)];
  if (!first || !last) return "";
  const isInRow = (end: Node) => end !== box && box.contains(end) && end !== box.firstElementChild;
  const start = isInRow(startContainer) ? placeOf(source, first.text, first.from, "start") : 0;
  const end = isInRow(endContainer) ? placeOf(source, last.text, last.to, "end") : source.length;
  return source.slice(start, end);
}

/** Those that come from the source, in their order there. */
function textsIn(box: HTMLElement): Text[] {
  const walker = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.parentElement?.dataset.source && text.data.trim()) texts.push(text);
  }
  return texts;
}

/** A text that is selected from its first letter, or to its last one, takes the marks around it along. */
function placeOf(source: string, text: Text, offset: number, side: "start" | "end"): number {
  let place: number | undefined;
  const beyond = document.createRange();
  for (let element = text.parentElement; element?.dataset.source; element = element.parentElement) {
    beyond.selectNodeContents(element);
    if (side === "start") beyond.setEnd(text, offset);
    else beyond.setStart(text, offset);
    if (beyond.toString().trim()) break;
    const [start, end] = placesOf(element);
    place = side === "start" ? start : end;
  }
  return place ?? placeWithin(source, text, offset);
}

/** The source may hold more than the text shows: an escape, or an indent. */
function placeWithin(source: string, text: Text, offset: number): number {
  const element = text.parentElement as HTMLElement;
  const [, end = 0, ...starts] = placesOf(element);
  const siblings = [...element.childNodes].filter((node) => node instanceof Text);
  let place = starts[siblings.indexOf(text)] ?? 0;
  for (const letter of text.data.slice(0, offset)) {
    const found = source.indexOf(letter, place);
    if (found >= 0 && found < end) place = found + letter.length;
  }
  return place;
}

function placesOf({ dataset }: HTMLElement): number[] {
  return dataset.source?.split(" ").map(Number) ?? [];
}
