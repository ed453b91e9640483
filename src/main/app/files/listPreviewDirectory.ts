import { readdir } from "node:fs/promises";
import { resolve } from "node:path";
import type { PreviewDirectoryListing } from "#shared/files/filePreview.ts";

const MAX_ENTRIES = 200;

/** Folders first, then by name. Links aren't followed: one to a folder counts as a file. */
export async function listPreviewDirectory(path: string): Promise<PreviewDirectoryListing> {
  const entries = await readdir(path, { withFileTypes: true });
  const { compare } = new Intl.Collator(undefined, { sensitivity: "base" });
  entries.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name));
  return {
    entries: entries.slice(0, MAX_ENTRIES).map((entry) => ({
      kind: entry.isDirectory() ? "directory" : "file",
      name: entry.name,
      path: resolve(path, entry.name),
    })),
    truncated: entries.length > MAX_ENTRIES,
  };
}
