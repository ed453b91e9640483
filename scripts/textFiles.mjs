import { basename } from "node:path";
import { filesIn, readJson } from "./project.mjs";

/** @typedef {Record<string, string>} Texts by dotted key */
/** @typedef {{ name: string, english: Texts, chinese: Texts }} TextFile */

/** The namespaces of resources/i18n. */
export const readNamespaces = () => readFolder("resources/i18n");

/** The topics of resources/i18n/more. */
export const readTopics = () => readFolder("resources/i18n/more");

/**
 * A file that only one language has is an error.
 * @param {string} folder
 * @returns {TextFile[]}
 */
function readFolder(folder) {
  const names = new Set(filesIn(`${folder}/en`, `${folder}/zh-CN`).map((file) => basename(file, ".json")));
  return [...names].map((name) => ({
    name,
    english: Object.fromEntries(flatten(readJson(`${folder}/en/${name}.json`))),
    chinese: Object.fromEntries(flatten(readJson(`${folder}/zh-CN/${name}.json`))),
  }));
}

/**
 * @param {object} group
 * @returns {[string, string][]}
 */
function flatten(group, prefix = "") {
  return Object.entries(group).flatMap(([key, entry]) =>
    typeof entry === "string" ? [[prefix + key, entry]] : flatten(entry, `${prefix}${key}.`),
  );
}
