// The commands run before node_modules exists, so this file and setup.mjs import only Node's own modules.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** @param {string} path from the project's root */
export const readJson = (path) => JSON.parse(readFileSync(join(root, path), "utf8"));

/**
 * Every file below the given folders of the project, in a fixed order. What is installed or built is left out.
 * @param {...string} folders
 * @returns {string[]} paths from the project's root
 */
export function filesIn(...folders) {
  return folders
    .filter((folder) => existsSync(join(root, folder)))
    .flatMap((folder) =>
      readdirSync(join(root, folder), { withFileTypes: true })
        .sort((a, b) => a.name.localeCompare(b.name))
        .flatMap((entry) => {
          if (["node_modules", ".output"].includes(entry.name)) return [];
          return entry.isDirectory() ? filesIn(`${folder}/${entry.name}`) : [`${folder}/${entry.name}`];
        }),
    );
}

/**
 * The scripts to build that lie in a folder itself: the path of each NAME.entry.ts under its NAME.
 * @param {string} folder
 * @returns {Record<string, string>}
 */
export function entriesIn(folder) {
  const files = filesIn(folder).filter((file) => file.endsWith(".entry.ts") && dirname(file) === folder);
  return Object.fromEntries(files.map((file) => [basename(file, ".entry.ts"), join(root, file)]));
}
