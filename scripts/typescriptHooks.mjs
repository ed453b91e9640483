import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { bundlePageScript } from "@korvane/shell/build";
import { transformWithOxc } from "vite";

const OURS = /^file:.*(\.tsx?|\.json|\.page\.ts\?script|\?raw)$/;

/** @type {import("node:module").LoadHook} */
export async function load(url, context, next) {
  if (!OURS.test(url) || url.includes("/node_modules/")) return next(url, context);
  return { format: "module", source: await toJavaScript(url), shortCircuit: true };
}

/** @param {string} url */
async function toJavaScript(url) {
  const file = fileURLToPath(url);
  if (url.endsWith("?script")) return `export default ${JSON.stringify(await bundlePageScript(file))};`;
  const text = await readFile(file, "utf8");
  if (url.endsWith("?raw")) return `export default ${JSON.stringify(text)};`;
  if (file.endsWith(".json")) return `export default ${text};`;
  return (await transformWithOxc(text, file, { sourcemap: false })).code;
}
