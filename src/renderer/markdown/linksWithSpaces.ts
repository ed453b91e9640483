/*
 * Makes links and pictures of those that stayed plain text because their address has blanks.
 * Finished nodes gather in `done`; when a text holds an ending such as "](/a b.png)", `closeLink`
 * goes back through them to the last "[", so code or emphasis in between becomes part of the
 * words. This runs before the sanitizer, which therefore checks the new addresses too.
 */
import type { Element, ElementContent, Root, Text } from "hast";

/** How a link to a file ends: "](/home/Ann Lee/report (1).xlsx)". */
const END = /\]\(((?:[^() \n]|\([^()\n]*\))* (?:[^()\n]|\([^()\n]*\))*?\.[a-z]\w{0,4})\)/i;

/** Markdown wants "<…>" around an address with spaces. Few who write a file's path know that. */
export function linksWithSpaces() {
  return (root: Root) => linkIn(root);
}

function linkIn(parent: Root | Element): void {
  const done: ElementContent[] = [];
  for (let child of parent.children as ElementContent[]) {
    if (child.type === "element" && child.tagName !== "code") linkIn(child);
    // What follows an ending is searched again, as one text may hold several.
    for (let end = endIn(child); end; end = endIn(child)) {
      const { value } = child as Text;
      done.push({ type: "text", value: value.slice(0, end.index) });
      child = { type: "text", value: value.slice(end.index + end[0].length) };
      if (!closeLink(done, encodeURI(end[1] ?? ""))) done.push({ type: "text", value: end[0] });
    }
    done.push(child);
  }
  parent.children = done;
}

const endIn = (node: ElementContent) => (node.type === "text" ? END.exec(node.value) : null);

/** What stands behind the last "[" becomes its words. */
function closeLink(nodes: ElementContent[], address: string): boolean {
  const start = nodes.findLastIndex((node) => node.type === "text" && node.value.includes("["));
  const opener = nodes[start];
  if (opener?.type !== "text") return false;
  // "See ![Chart" gives "See ", "!" and "Chart"; without "!" it is a link.
  const [, before = "", isPicture, alt = ""] = /^(.*?)(!?)\[([^[]*)$/s.exec(opener.value) ?? [];
  const words: ElementContent[] = [{ type: "text", value: alt }, ...nodes.splice(start + 1)];
  opener.value = before;
  nodes.push(
    isPicture
      ? { type: "element", tagName: "img", properties: { src: address, alt }, children: [] }
      : { type: "element", tagName: "a", properties: { href: address }, children: words },
  );
  return true;
}
