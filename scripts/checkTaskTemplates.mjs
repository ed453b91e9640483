// Fails on a faulty file of resources/task-templates. The build runs it: pages use these files without checking them.
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./project.mjs";

try {
  const { builtInTemplateFiles } = await importPageCode("builtInTemplateFiles.ts");
  const { checkTemplateFiles } = await importPageCode("checkTemplateFiles.ts");
  checkTemplateFiles(builtInTemplateFiles);
} catch (error) {
  // A file that isn't JSON is named by the error's id, not in its message.
  const { id = "resources/task-templates", message } = /** @type {Error & { id?: string }} */ (error);
  console.error(`Fault in ${id}:\n${message}`);
  process.exitCode = 1;
}

/**
 * Vite loads it, so the check sees exactly the files that the page gets.
 * @param {string} name
 * @returns {Promise<any>}
 */
async function importPageCode(name) {
  const file = join(root, "src/renderer/pages/home/templates", name);
  return (await runnerImport(file, { root })).module;
}
