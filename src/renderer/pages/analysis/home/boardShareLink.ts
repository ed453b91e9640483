import { showHiddenMarks } from "../../../chat/ui/thread/approvals/honestText.ts";

export interface SharedBoard {
  sourceOwnerUserId: string;
  fileName: string;
}

/** The owner and file that a board's address ends with; null for any other text. The host may be anyone's. */
export function parseBoardShareLink(text: string): SharedBoard | null {
  const url = URL.parse(text.trim());
  if (url?.protocol !== "http:" && url?.protocol !== "https:") return null;
  const [sourceOwnerUserId, rawName] = url.pathname.split("/").filter(Boolean).slice(-2);
  if (!sourceOwnerUserId || !rawName) return null;
  const fileName = decoded(rawName).trim();
  // What is encoded in the address could lead to another file.
  return !fileName || /^\.+$|[/\\\p{Cc}]/u.test(fileName) ? null : { sourceOwnerUserId, fileName };
}

function decoded(piece: string): string {
  try {
    return decodeURIComponent(piece);
  } catch {
    return piece;
  }
}

/**
 * A board without a title of its own is known by its file, whose name ends with marks that say nothing to people. The agent
 * takes a board's name for the user's own word, so nothing in it may be out of their sight.
 */
export function defaultImportName({ name, fileName }: { name: string; fileName: string }): string {
  const shown = showHiddenMarks(name).replace(/\s+/g, " ").trim();
  if (name.trim() !== fileName.trim()) return shown;
  const marks = [/\.md$/i, /--[\da-f]{4,8}$/i, /-kv[\da-f]{4}$/i, /-o[\da-f]{4}$/i];
  return marks.reduce((text, mark) => text.replace(mark, ""), shown);
}
