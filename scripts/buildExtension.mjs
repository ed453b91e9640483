import { createHash } from "node:crypto";
import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { bundlePageScript } from "@korvane/shell/build";
import { build } from "vite";
import { filesIn, readJson, root } from "./project.mjs";

const SOURCE = "packages/browser-mode-extension";
const OUTPUT = `${SOURCE}/.output/chrome-mv3`;

/** The worker and the pages' scripts, which may share chunks. */
const MODULES = {
  worker: "worker/worker.ts",
  sidepanel: "side-panel/sidePanel.ts",
  "plugin-manager": "pages/pluginManager.ts",
  blocked: "pages/blocked.ts",
};
/** A content script must be one file. Its default export is called. */
const CONTENT_SCRIPTS = {
  content: "content/content.ts",
  passkeys: "content/watchPasskeyCalls.ts",
  "plugin-login": "content/offerPluginLogin.ts",
};
const SHARED_WITH_APPLICATION = {
  "icon.png": "resources/icons/korvane-icon.png",
  "font.woff2": "src/renderer/ui-kit/styles/fonts/hanken-grotesk-latin-wght-normal.woff2",
};

/** Builds the browser extension into the folder where a development build looks for it. */
export async function buildExtension() {
  const outDir = join(root, OUTPUT);
  const input = Object.fromEntries(Object.entries(MODULES).map(([name, file]) => [name, sourcePath(file)]));
  await build({
    configFile: false,
    logLevel: "warn",
    root: join(root, SOURCE),
    build: {
      target: "chrome140",
      outDir,
      modulePreload: false,
      reportCompressedSize: false,
      rolldownOptions: { input, output: { entryFileNames: "[name].js" } },
    },
  });
  for (const [name, file] of Object.entries(CONTENT_SCRIPTS)) {
    writeFileSync(join(outDir, `${name}.js`), `${await bundlePageScript(sourcePath(file), { minify: true })}();`);
  }
  for (const [name, file] of Object.entries(SHARED_WITH_APPLICATION)) cpSync(join(root, file), join(outDir, name));

  // A profile keeps running the worker that it has until the version changes.
  const hash = createHash("sha256");
  for (const file of filesIn(OUTPUT)) hash.update(readFileSync(join(root, file)));
  const manifest = readJson(`${SOURCE}/public/manifest.json`);
  const version = `${manifest.version}.${hash.digest().readUInt16BE()}`;
  writeFileSync(join(outDir, "manifest.json"), JSON.stringify({ ...manifest, version }, null, 2));
}

/** @param {string} file */
function sourcePath(file) {
  return join(root, SOURCE, "src", file);
}
