// Builds dist/ and the extension unless up to date. Every NAME.entry.ts of src/entry and src/bridge becomes NAME.js.
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { buildConstants } from "./buildConstants.mjs";
import { entriesIn, filesIn, root } from "./project.mjs";
import { requireWritable } from "./setup.mjs";

const dist = join(root, "dist");
const development = join(dist, "development");
const graphStudio = join(root, "packages/graph-studio");
const studioOutput = join(graphStudio, ".output");

const sources = fingerprintOfSources();
await unlessUpToDate(dist, buildEverything);
// What runs beside the application to try it or look into it is built only when it is asked for.
if (isOn("BROWSER_MODE_TEST") || isOn("BROWSER_MODE_EVAL")) await unlessUpToDate(development, buildTestRuns);
if (isOn("KORVANE_LANGGRAPH_SIDECAR")) await unlessUpToDate(studioOutput, buildGraphStudio);

/** @param {string} variable */
function isOn(variable) {
  return process.env[variable]?.trim() === "1";
}

/**
 * @param {string} folder
 * @param {() => Promise<unknown>} build
 */
async function unlessUpToDate(folder, build) {
  const stamp = join(folder, ".sources");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === sources) return;
  requireWritable(stamp);
  console.log("Building…");
  rmSync(stamp, { force: true });
  await build();
  writeFileSync(stamp, sources);
}

async function buildTestRuns() {
  const { bundleForNode } = await import("@korvane/shell/build");
  await bundleForNode({ input: entriesIn("src/entry/development"), outDir: development, define: buildConstants });
}

/** In its package, where its libraries are found: the graph server looks for files of its own, so it stays as it is. */
async function buildGraphStudio() {
  const { bundleForNode } = await import("@korvane/shell/build");
  await bundleForNode({
    input: { ...entriesIn("src/entry/graph-studio"), agentGraph: join(graphStudio, "src/agentGraph.ts") },
    outDir: studioOutput,
    define: buildConstants,
    external: /^(@langchain\/|langsmith$)/,
  });
}

async function buildEverything() {
  for (const folder of [development, studioOutput]) rmSync(folder, { recursive: true, force: true });
  const { build } = await import("vite");
  const { bundleForNode, bundlePageScript } = await import("@korvane/shell/build");
  const { buildExtension } = await import("./buildExtension.mjs");
  const define = buildConstants;
  mkdirSync(join(dist, "bridge"), { recursive: true });
  await Promise.all([
    // In a process of its own: it would switch this one's NODE_ENV to "development".
    promisify(execFile)(process.execPath, [join(root, "scripts/checkTaskTemplates.mjs")]),
    build({ configFile: join(root, "vite.config.ts"), logLevel: "warn" }),
    buildExtension(),
    bundleForNode({ input: entriesIn("src/entry"), outDir: join(dist, "main"), define }),
    bundleForNode({
      input: { start: join(root, "packages/local-services/bin/start.ts") },
      outDir: join(dist, "local-services"),
    }),
    ...Object.entries(entriesIn("src/bridge")).map(async ([name, file]) => {
      writeFileSync(join(dist, "bridge", `${name}.js`), await bundlePageScript(file, { define, minify: true }));
    }),
  ]);
}

function fingerprintOfSources() {
  const hash = createHash("sha256").update(JSON.stringify(buildConstants));
  const files = [...filesIn("src", "packages", "resources", "scripts"), "package-lock.json", "vite.config.ts"];
  for (const file of files.filter((name) => !/\.(test|bench|fixture)\.tsx?$/.test(name))) {
    const { size, mtimeMs } = statSync(join(root, file));
    hash.update(`${file} ${size} ${mtimeMs}\n`);
  }
  return hash.digest("hex");
}
