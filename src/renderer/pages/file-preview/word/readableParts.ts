import JSZip from "jszip";

/** What the reader leaves out with all that stands in it, at least in tables: form fields, totals, what was moved. */
const WRAPPERS = "sdt, sdtContent, fldSimple, moveTo, customXml, bdo, dir";

const DRAWINGS = "urn:schemas-microsoft-com:vml";
/** The reader leaves out a text that stands in one of these, but not one that stands beside it in a `shape`. */
const OUTLINES = "rect, oval, roundrect";

/** The document as the reader can show it: without it, rows and sums would be missing, and cells stand in a wrong column. */
export async function withReadableParts(bytes: Uint8Array): Promise<Uint8Array> {
  // The reader itself compares no checksums.
  const archive = await JSZip.loadAsync(bytes, { checkCRC32: true });
  for (const part of archive.file(/^word\/[^/]+\.xml$/)) {
    archive.file(part.name, readablePart(await part.async("string")));
  }
  return archive.generateAsync({ type: "uint8array" });
}

export function readablePart(xml: string): string {
  const part = new DOMParser().parseFromString(xml.replace(/^\uFEFF/, ""), "application/xml");
  const own = part.documentElement.namespaceURI;
  const named = (names: string) => names.split(", ").flatMap((name) => [...part.getElementsByTagNameNS(own, name)]);
  const found = named(WRAPPERS);
  const hyphens = named("noBreakHyphen");
  const framed = [...part.getElementsByTagNameNS(DRAWINGS, "textbox")].filter(({ parentElement }) =>
    parentElement?.matches(OUTLINES),
  );
  if (found.length + hyphens.length + framed.length === 0) return xml;
  for (const textBox of framed) {
    const outline = textBox.parentElement as Element;
    const shape = part.createElementNS(DRAWINGS, "shape");
    shape.setAttribute("style", outline.getAttribute("style") ?? "");
    outline.removeAttribute("style");
    outline.replaceWith(shape);
    shape.append(outline, textBox);
  }
  for (const wrapper of found) wrapper.replaceWith(...wrapper.childNodes);
  for (const hyphen of hyphens) {
    // The reader draws nothing for it, so that -10.00 would read 10.00.
    const text = part.createElementNS(own, "t");
    text.textContent = "\u2011";
    hyphen.replaceWith(text);
  }
  return new XMLSerializer().serializeToString(part);
}
