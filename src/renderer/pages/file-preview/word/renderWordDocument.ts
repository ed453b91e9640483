import { parseAsync, renderDocument } from "docx-preview";
import { fetchFile, isOldOfficeFile, isProtected, reasonOf, UnreadableFileError } from "#shared/files/unreadable.ts";
import { tidyDocument } from "./ownStyles.ts";
import { withReadableParts } from "./readableParts.ts";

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
  const bytes = await fetchFile(url, signal);
  // Not left to the reader: it would show a newer document that is embedded in an old one.
  if (isOldOfficeFile(bytes)) throw new UnreadableFileError(isProtected(bytes) ? "protected" : "oldWordFile");
  try {
    const nodes: Node[] = await renderDocument(await parseAsync(await withReadableParts(bytes), OPTIONS), OPTIONS);
    tidyDocument(nodes);
    return nodes;
  } catch (error) {
    console.warn("[file-preview] a Word file can't be shown", error);
    throw new UnreadableFileError(reasonOf(error, bytes));
  }
}
