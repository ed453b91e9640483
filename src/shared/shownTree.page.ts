/** Not told by their classes: what stands in a frame may have been made in the page around it, which has others. */
export const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE;
export const isText = (node: Node): node is Text => node.nodeType === node.TEXT_NODE;

/** As the browser knows them. Components made with Stencil, such as Ionic's, leave out what they draw when they are asked. */
const wayOf = (name: "firstChild" | "nextSibling") =>
  Object.getOwnPropertyDescriptor(Node.prototype, name)?.get as (this: Node) => Node | null;
const [firstOf, nextOf] = [wayOf("firstChild"), wayOf("nextSibling")];

/** As they are shown: a component has its own, with places for those that it is given. */
export function childrenOf(element: Element): Node[] {
  if (element instanceof HTMLDetailsElement && !element.open) return [...element.querySelectorAll(":scope > summary")];
  const nodes = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
  if (nodes.length > 0) return nodes;
  // Going through `childNodes` takes three times as long.
  for (let node = firstOf.call(element.shadowRoot ?? element); node; node = nextOf.call(node)) nodes.push(node);
  return nodes;
}

/** In which it is shown: what a component is given stands in a place that this has for it. */
export function parentOf(node: Element | Text): Element | null {
  const { assignedSlot, parentNode } = node;
  return assignedSlot ?? (parentNode instanceof ShadowRoot ? parentNode.host : node.parentElement);
}

export function ancestorsOf(node: Element | Text): Element[] {
  const ancestors: Element[] = [];
  for (let above = parentOf(node); above; above = parentOf(above)) ancestors.push(above);
  return ancestors;
}

/** As `contains`, but also into components. */
export const holds = (box: Element, node: Element | Text) => box.contains(node) || ancestorsOf(node).includes(box);

/** The component in the document itself that has it, those within that, and the element. */
export function holdersOf(element: Element): [Element, ...Element[]] {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? [...holdersOf(root.host), element] : [element];
}

let components: (Document | ShadowRoot)[] = [];

/** As `querySelectorAll`, but also in what components have for themselves. */
export function findAll(selectors: string, root = document): Element[] {
  if (components[0] !== root) {
    components = withComponents(root);
    // Another may have come once the page has gone on.
    queueMicrotask(() => (components = []));
  }
  return components.flatMap((it) => [...it.querySelectorAll(selectors)]);
}

function withComponents(root: Document | ShadowRoot): (Document | ShadowRoot)[] {
  const found = [root];
  for (const { shadowRoot } of root.querySelectorAll("*")) if (shadowRoot) found.push(...withComponents(shadowRoot));
  return found;
}

/** As `closest`, but also out of components. */
export function closestShown(element: Element | null, selectors: string): Element | null {
  let found = element;
  while (found && !found.matches(selectors)) found = parentOf(found);
  return found;
}
