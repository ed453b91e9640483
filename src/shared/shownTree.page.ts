/** Of an element that is on show. */
export interface Shown {
  nodes: Node[];
  /** The boxes side by side or below each other in it. What has none of its own, such as a slot, shows those in it. */
  boxes: Element[];
  /** How many stand in it, however deep. */
  texts: number;
}

/** All that is on show below an element, in the order of reading, also what components draw. */
export function shownTree(root: Element): Map<Element, Shown> {
  const tree = new Map<Element, Shown>();
  const add = (element: Element, boxesAround: Element[]): number => {
    const hasBox = element.checkVisibility();
    if (!hasBox && getComputedStyle(element).display !== "contents") return 0;
    const shown: Shown = { nodes: childrenOf(element), boxes: hasBox ? [] : boxesAround, texts: 0 };
    if (hasBox) boxesAround.push(element);
    tree.set(element, shown);
    for (const node of shown.nodes) {
      if (node instanceof Element) shown.texts += add(node, shown.boxes);
      else if (node instanceof Text && /\S/.test(node.data)) shown.texts++;
    }
    return shown.texts;
  };
  add(root, []);
  return tree;
}

/** As they are shown: a component has its own, with places for those that it is given. */
export function childrenOf(element: Element): Node[] {
  if (element instanceof HTMLDetailsElement && !element.open) return [...element.querySelectorAll(":scope > summary")];
  const nodes = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
  if (nodes.length > 0) return nodes;
  // Going through `childNodes` takes three times as long.
  for (let node = (element.shadowRoot ?? element).firstChild; node; node = node.nextSibling) nodes.push(node);
  return nodes;
}

/** In which it is shown: what a component is given stands in a place that this has for it. */
export function parentOf(node: Element | Text): Element | null {
  const { assignedSlot, parentNode } = node;
  return assignedSlot ?? (parentNode instanceof ShadowRoot ? parentNode.host : node.parentElement);
}

/** As `closest`, but also out of components. */
export function closestShown(element: Element | null, selectors: string): Element | null {
  let found = element;
  while (found && !found.matches(selectors)) found = parentOf(found);
  return found;
}
