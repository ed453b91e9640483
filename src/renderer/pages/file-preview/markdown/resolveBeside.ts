import { toFilePreviewPathUrl } from "@korvane/protocol";

/** A scheme, a place in the document itself, or another machine. */
const NOT_A_LOCAL_PATH = /^([a-z][a-z\d+.-]*:|#|$|[\\/]{2})/i;

/** The path that a relative address in a document names. None for any other address. */
export function resolveBeside(documentPath: string, address: string): string | undefined {
  try {
    if (NOT_A_LOCAL_PATH.test(address)) return undefined;
    const base = new URL(toFilePreviewPathUrl(documentPath));
    const url = new URL(address.replace(/\\|%5C/gi, "/"), base);
    const path = decodeURIComponent(url.pathname);
    // Merely looking at a share tells its server who the user is: only the document's own will do.
    const shareOf = (it: string) => /^[\\/]{2}[^\\/]*/.exec(it)?.[0].slice(2);
    if (url.host !== base.host || shareOf(path) !== shareOf(documentPath)) return undefined;
    return path.replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    // A malformed escape names no file.
    return undefined;
  }
}
