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

export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = [];
  for (let above = parentOf(element); above; above = parentOf(above)) ancestors.push(above);
  return ancestors;
}

/** As `closest`, but also out of components. */
export function closestShown(element: Element | null, selectors: string): Element | null {
  let found = element;
  while (found && !found.matches(selectors)) found = parentOf(found);
  return found;
}
