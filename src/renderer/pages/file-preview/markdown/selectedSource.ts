/** Lists, code and tables draw only what is near the window. */
const DRAWN_IN_PART = "[data-preview-scroll]";
const DRAWN_FROM_SOURCE = "[data-source]";

/**
 * The Markdown of what is selected, most of which may not be in the page. Undefined for a selection within one text: all
 * of that is there, and the browser copies its look as well.
 */
export function selectedSource(source: string, box: HTMLElement, selected: Range): string | undefined {
  const { commonAncestorContainer: common, startContainer, startOffset, endContainer, endOffset } = selected;
  const around = common instanceof HTMLElement ? common : common.parentElement;
  if (around?.dataset.source && !selected.cloneContents().querySelector(DRAWN_IN_PART)) return undefined;

  const placeIn = (node: Node, offset: number) =>
    node !== box.firstElementChild && box.firstElementChild?.contains(node)
      ? placeOf(source, box, node, offset)
      : undefined;
  return source.slice(placeIn(startContainer, startOffset) ?? 0, placeIn(endContainer, endOffset));
}

/** At the edge of a text, the place lies beyond its marks: they stay with what they belong to. */
function placeOf(source: string, box: HTMLElement, container: Node, offsetIn: number): number {
  let [node, offset] = [container, offsetIn];
  while (node.lastChild) {
    const next = node.childNodes[offset];
    node = next ?? node.lastChild;
    offset = next ? 0 : (node.nodeValue ?? node.childNodes).length;
  }
  const around = node instanceof Element ? node : node.parentElement;
  // Not all that is drawn comes from the source.
  const drawn = around?.closest<HTMLElement>(DRAWN_FROM_SOURCE) ?? nextFromSource(box, node);
  if (!drawn) return source.length;
  let place: number | undefined;
  const [before, after] = [document.createRange(), document.createRange()];
  for (let element: HTMLElement | null = drawn; element?.dataset.source; element = element.parentElement) {
    before.selectNodeContents(element);
    before.setEnd(node, offset);
    after.selectNodeContents(element);
    after.setStart(node, offset);
    const [start, end] = placesOf(element);
    if (!before.toString().trim()) place = start;
    else if (!after.toString().trim()) place = end;
    else break;
  }
  return place ?? placeWithin(source, drawn, node, offset);
}

function nextFromSource(box: HTMLElement, node: Node): HTMLElement | undefined {
  const drawn = [...box.querySelectorAll<HTMLElement>(DRAWN_FROM_SOURCE)];
  return drawn.find((element) => node.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** The source may hold more than the text shows: an escape, or an indent. */
function placeWithin(source: string, element: HTMLElement, node: Node, offset: number): number {
  const [start = 0, end = 0, ...starts] = placesOf(element);
  const siblings = [...element.childNodes].filter((child) => child instanceof Text);
  let place = starts[siblings.indexOf(node as Text)] ?? start;
  for (const letter of node.nodeValue?.slice(0, offset) ?? "") {
    const found = source.indexOf(letter, place);
    if (found >= 0 && found < end) place = found + letter.length;
  }
  return place;
}

function placesOf({ dataset }: HTMLElement): number[] {
  return dataset.source?.split(" ").map(Number) ?? [];
}
