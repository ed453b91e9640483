import { parseAsync, renderDocument } from "docx-preview";

const OPTIONS = {
  className: "word-document",
  inWrapper: false,
  ignoreWidth: true,
  ignoreHeight: true,
  useBase64URL: true,
  // Embedded HTML would run its scripts with the rights of our own pages.
  renderAltChunks: false,
};

/** The document's own elements and styles. */
export async function renderWordDocument(url: string, signal: AbortSignal): Promise<Node[]> {
  const response = await fetch(url, { signal });
  if (!response.ok) throw new Error(`Failed to load file (${response.status})`);
  return renderDocument(await parseAsync(await response.arrayBuffer(), OPTIONS), OPTIONS);
}
