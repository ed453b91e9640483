/*
 * Fills in the stored path and details of files that a request refers to by id, and returns a new
 * request.
 */
import type { ChatReference, ChatRequestMessage } from "@korvane/protocol";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";

/** A page names a file of the session by its id alone. This adds where the file lies. */
export function withSessionFiles(
  store: CompanyStore,
  sessionId: string,
  request: ChatRequestMessage,
): ChatRequestMessage {
  function fileNamedBy({ locatorType, locator }: ChatReference) {
    if (locatorType === "artifactId") {
      return store.artifacts.ofSession(sessionId).find(({ artifactId }) => artifactId === locator);
    }
    if (locatorType !== "inputFileId") return undefined;
    // Only this session's files are searched, so an id from another one finds nothing and its
    // reference passes through unchanged.
    return store.inputFiles.ofSession(sessionId).find(({ inputFileId }) => inputFileId === locator);
  }

  const references = request.references?.map((reference) => {
    const file = fileNamedBy(reference);
    if (!file) return reference;
    const { fileName, filePath, mimeType, sizeBytes, previewUrl } = file;
    // The stored values replace whatever the page sent in these fields.
    return { ...reference, fileName, filePath, mimeType, sizeBytes, previewUrl };
  });
  return { ...request, references };
}
