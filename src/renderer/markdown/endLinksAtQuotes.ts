import type { Element, Root } from "hast";

/** An apostrophe between letters may belong to the address. */
const QUOTE = /[“”«»]|[‘’](?!\p{L})/u;

/** An address that stands in a text becomes a link up to the next blank, and so takes in the quotation mark behind it. */
export function endLinksAtQuotes() {
  return (root: Root) => endLinksIn(root);
}

function endLinksIn(parent: Root | Element): void {
  for (const [index, child] of [...parent.children.entries()].reverse()) {
    if (child.type !== "element") continue;
    endLinksIn(child);
    const [text] = child.children;
    if (child.tagName !== "a" || text?.type !== "text" || !/^(https?:\/\/|www\.)/i.test(text.value)) continue;
    const quote = QUOTE.exec(text.value);
    const rest = text.value.slice(quote?.index ?? text.value.length);
    const address = String(child.properties.href);
    // Where the two differ, somebody has chosen both.
    if (!rest || !address.endsWith(encodeURI(rest))) continue;
    child.properties.href = address.slice(0, -encodeURI(rest).length);
    text.value = text.value.slice(0, -rest.length);
    parent.children.splice(index + 1, 0, { type: "text", value: rest });
  }
}
