import { childElementsOf, type MarkdownElement } from "./markdownTree.ts";

/** The number of each item. The browser can't count them, since it sees only some. */
export function listNumbersOf(list: MarkdownElement): number[] {
  const items = childElementsOf(list);
  const { start, reversed } = list.properties;
  let next = Number(start ?? (reversed ? items.length : 1));
  return items.map(({ properties }) => {
    const number = Number(properties.value ?? next);
    next = number + (reversed ? -1 : 1);
    return number;
  });
}
