import type { ElementTraits } from "./pageScriptTerms.ts";

const MAX_LENGTH = 300;
const BUTTON_TYPES = ["submit", "button", "reset"];
/** They go on by themselves while the agent thinks or the user is asked. */
const RUNNING_TIMES = /\d{1,2}:\d{2}(:\d{2})?|\d+\s*(seconds?|secs?|s|秒)(?![\p{L}\d])/giu;

export function nameOf(element: Element): string {
  return ownNameOf(element) || shownValueOf(element);
}

/** How each of the elements can be told from others later, when the page may have put one of them in its place. */
export function traitsOf(elements: Element[]): ElementTraits[] {
  const labels = elements.map(labelOf);
  const namesakes = Map.groupBy(elements, (_element, index) => labels[index]);
  const rowHeights = new Map([...namesakes.values()].flatMap(rowHeightsOf));
  return elements.map((element, index) => {
    const rowHeight = rowHeights.get(element) ?? 0;
    return { label: labels[index] ?? "", rowHeight, rowText: rowTextOf(element, rowHeight) };
  });
}

/** What has become of the element, if it is no longer the one that was seen. */
export function changeOf(element: Element, { label, rowHeight, rowText }: ElementTraits): string | undefined {
  if (labelOf(element) !== label) return `is now ${JSON.stringify(nameOf(element).slice(0, MAX_LENGTH))}`;
  const text = rowTextOf(element, rowHeight);
  return text === rowText ? undefined : `now stands beside ${JSON.stringify(text)}`;
}

/** What else stands in its row. Also what is hidden there, since a row may show more while the pointer is over it. */
export function rowTextOf(element: Element, rowHeight: number): string {
  let row: Element | null = element;
  for (let height = 0; height < rowHeight; height++) row = row?.parentElement ?? null;
  if (!row || row === element) return "";
  const texts: string[] = [];
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const { parentElement, nodeValue } = walker.currentNode;
    if (!element.contains(parentElement) && !parentElement?.closest("script, style")) texts.push(nodeValue ?? "");
  }
  return texts.join(" ").replace(RUNNING_TIMES, "").replace(/\s+/g, " ").trim().slice(0, MAX_LENGTH);
}

/** Of several elements with one name: how far up the largest part of the page lies that holds no other of them. */
function rowHeightsOf(namesakes: Element[]): [Element, number][] {
  if (namesakes.length < 2) return [];
  const counts = new Map<Element, number>();
  for (const element of namesakes) {
    for (const above of ancestorsOf(element)) counts.set(above, (counts.get(above) ?? 0) + 1);
  }
  return namesakes.map((element) => [element, ancestorsOf(element).filter((above) => counts.get(above) === 1).length]);
}

function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) ancestors.push(above);
  return ancestors;
}

/** Its name, apart from what is typed or chosen in it. */
function labelOf(element: Element): string {
  const isButton = element instanceof HTMLInputElement && BUTTON_TYPES.includes(element.type);
  const isField =
    element.matches("input, textarea, select") || (element instanceof HTMLElement && element.isContentEditable);
  const label = isField && !isButton ? givenNameOf(element) || hintOf(element) : nameOf(element);
  return label.slice(0, MAX_LENGTH);
}

function ownNameOf(element: Element): string {
  // biome-ignore lint/performance/useDomNodeTextContent: only the text that a user sees is wanted
  const text = (element instanceof HTMLElement ? element.innerText : element.textContent)?.trim();
  return givenNameOf(element) || text || hintOf(element);
}

function givenNameOf(element: Element): string {
  const labelledBy = document.getElementById(element.getAttribute("aria-labelledby") ?? "");
  return element.getAttribute("aria-label") || labelledBy?.textContent?.trim() || "";
}

const hintOf = (element: Element) => element.getAttribute("placeholder") || element.getAttribute("alt") || "";

/** The snapshot goes to the agent's model, which must never see a filled-in password. */
function shownValueOf(element: Element): string {
  if (element instanceof HTMLInputElement && element.type === "password") return "";
  return "value" in element && typeof element.value === "string" ? element.value : "";
}
