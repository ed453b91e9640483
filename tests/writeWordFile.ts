/*
 * Packs a minimal Word document into a zip: the main part, its styles, an embedded HTML part and
 * the relations that tie them together. Texts go in as given, so callers must pass valid XML for
 * the body and styles. The promise resolves when the file has been written.
 */
import { createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { ZipFile } from "yazl";

const RELATION = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

export interface WordFileParts {
  /** What stands in the document's body. */
  body: string;
  /** Web addresses that links name by their key. */
  links?: Record<string, string>;
  styles?: string;
  /** An HTML file that the document embeds as "html". */
  html?: string;
}

export function writeWordFile(
  path: string,
  { body, links = {}, styles = "", html = "" }: WordFileParts,
): Promise<void> {
  const zip = new ZipFile();
  const add = (name: string, text: string) => zip.addBuffer(Buffer.from(text), name);
  add(
    "[Content_Types].xml",
    `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="htm" ContentType="text/html"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
  );
  const relations = (entries: string) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${entries}</Relationships>`;
  add("_rels/.rels", relations(`<Relationship Id="d" Type="${RELATION}/officeDocument" Target="word/document.xml"/>`));
  // A key becomes the relationship id that the body names in `r:id`, so "styles" and "html" are
  // taken. Addresses land in an attribute unescaped: an ampersand must come as an entity.
  const linkEntries = Object.entries(links).map(
    ([id, target]) =>
      `<Relationship Id="${id}" Type="${RELATION}/hyperlink" Target="${target}" TargetMode="External"/>`,
  );
  add(
    "word/_rels/document.xml.rels",
    relations(
      `${linkEntries.join("")}<Relationship Id="styles" Type="${RELATION}/styles" Target="styles.xml"/><Relationship Id="html" Type="${RELATION}/aFChunk" Target="embedded.htm"/>`,
    ),
  );
  // Written even when empty, because the relation to it is always there.
  add("word/embedded.htm", html);
  // Declares the prefixes `w` and `r`, which the given body and styles can use without declaring
  // them.
  const names = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${RELATION}"`;
  add("word/styles.xml", `<w:styles ${names}>${styles}</w:styles>`);
  add("word/document.xml", `<w:document ${names}><w:body>${body}</w:body></w:document>`);
  // Says that no more entries follow. Without it the output stream would never end, nor the
  // promise settle.
  zip.end();
  return pipeline(zip.outputStream, createWriteStream(path));
}
