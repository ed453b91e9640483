/*
 * Searches a project folder for files whose names contain the letters of the query in order,
 * though not necessarily side by side. `walk` goes through the folders at the same time and hands
 * each file to a callback, which keeps a sorted list of at most 50. MIME types are looked up only
 * for the files left at the end.
 */
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { ProjectFileMatch } from "#shared/files/ProjectFileMatch.ts";
import { getProjectFileMimeType } from "./projectFileMimeType.ts";

const MAX_MATCHES = 50;
const MAX_DEPTH = 3;
const IGNORED_PROJECT_DIRECTORIES = new Set(
  `.git node_modules dist build .cache .next .nuxt __pycache__ .venv venv .idea .vscode coverage .turbo .parcel-cache
   out .output`.split(/\s+/),
);

/** The first matches by name. It runs at every keystroke, so only links cost a `stat`, and only the best are kept. */
export async function searchProjectFiles(projectFolder: string, query: string): Promise<ProjectFileMatch[]> {
  // Spreading splits by code point, so a letter outside the basic plane stays whole and has a
  // `length` of 2.
  const letters = [...query.trim().toLowerCase()];
  if (!projectFolder || letters.length === 0) return [];

  const { compare } = new Intl.Collator();
  const best: { name: string; folder: string }[] = [];
  await walk(projectFolder, 0, (name, folder) => {
    if (!matchesSubsequence(name.toLowerCase(), letters)) return;
    // The place is behind the last entry that sorts before or equal to this one, or 0 if there is
    // none. The folder decides between equal names, since folders may answer in any order.
    const place = best.findLastIndex((other) => (compare(other.name, name) || compare(other.folder, folder)) <= 0) + 1;
    if (place < MAX_MATCHES) best.splice(place, 0, { name, folder });
    if (best.length > MAX_MATCHES) best.pop();
  });
  return best.map(({ name, folder }) => ({
    fileName: name,
    filePath: join(folder, name),
    mimeType: getProjectFileMimeType(name),
  }));
}

/** A folder that can't be read and a link that leads nowhere are passed over. */
async function walk(folder: string, depth: number, onFile: (name: string, folder: string) => void): Promise<void> {
  const below: Promise<unknown>[] = [];
  function visit(name: string, kind: { isFile(): boolean; isDirectory(): boolean } | null) {
    if (kind?.isFile()) return onFile(name, folder);
    // The project folder has depth 0, so "a/b/c/x.ts" is found and "a/b/c/d/x.ts" isn't. The limit
    // also ends the walk where a link leads back to a folder above it.
    if (!kind?.isDirectory() || depth === MAX_DEPTH || IGNORED_PROJECT_DIRECTORIES.has(name)) return;
    return walk(join(folder, name), depth + 1, onFile);
  }
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    // Names with a leading dot count only directly in the project folder: ".env" is found there,
    // but not in "app".
    if (depth > 0 && entry.name.startsWith(".")) continue;
    // The entry of a link describes the link itself, so its target must be asked whether it is a
    // file or a folder.
    const visiting = entry.isSymbolicLink()
      ? stat(join(folder, entry.name))
          .catch(() => null)
          .then((target) => visit(entry.name, target))
      : visit(entry.name, entry);
    if (visiting) below.push(visiting);
  }
  // The caller reads its list as soon as this resolves, so all folders below must be done.
  await Promise.all(below);
}

/**
 * Taking the earliest place for each letter leaves the most room for the rest: "rdme" matches
 * "readme.md" at 0, 3, 4 and 5.
 */
function matchesSubsequence(name: string, letters: string[]): boolean {
  let from = 0;
  for (const letter of letters) {
    const index = name.indexOf(letter, from);
    if (index < 0) return false;
    from = index + letter.length;
  }
  return true;
}
