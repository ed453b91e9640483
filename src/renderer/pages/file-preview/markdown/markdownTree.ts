import type { Element, ElementContent } from "hast";

export type MarkdownElement = Element;
export type MarkdownNode = ElementContent;

/** The sanitizer puts it before every id, so that a document can't take one of the page's. */
export const ID_PREFIX = "user-content-";

export function childElementsOf({ children }: MarkdownElement): MarkdownElement[] {
  return children.filter((child) => child.type === "element");
}

export function withoutBlanks(nodes: MarkdownNode[]): MarkdownNode[] {
  return nodes.filter((node) => node.type === "element" || (node.type === "text" && node.value.trim() !== ""));
}

export function plainTextOf(node: MarkdownNode): string {
  if (node.type === "element") return node.tagName === "br" ? "\n" : node.children.map(plainTextOf).join("");
  return node.type === "text" ? node.value : "";
}

/** The element's places in the source, as drawn elements bear them. */
export function sourceOf(element: MarkdownElement | undefined): string | undefined {
  return (element?.properties.dataSource as number[] | undefined)?.join(" ");
}

export function holdsAnchor(node: MarkdownNode, id: string): boolean {
  if (node.type !== "element") return false;
  const names = [node.properties.id, node.properties.name];
  return names.includes(id) || names.includes(ID_PREFIX + id) || node.children.some((child) => holdsAnchor(child, id));
}
