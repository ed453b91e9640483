/*
 * Bundles the fixtures into a runnable program in a temporary folder and launches it for tests.
 * The paths are known as soon as `buildProgram` is called, but the files exist only after
 * `beforeAll`, so `launch` has to be called inside a test, which `onTestFinished` needs as well.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, onTestFinished } from "vitest";
import { bundleForNode, bundlePageScript } from "../../../build/pageScripts.mjs";
import { type LaunchOptions, launchApp } from "../index.ts";

const source = (name: string) => fileURLToPath(new URL(`${name}.fixture.ts`, import.meta.url));

/** Builds the program once for the calling test file. What a test launches is stopped when it has finished. */
export function buildProgram() {
  const folder = mkdtempSync(join(tmpdir(), "shell-program-"));
  const entry = join(folder, "main.js");
  beforeAll(async () => {
    await bundleForNode({ input: { main: source("main"), helper: source("helper") }, outDir: folder });
    writeFileSync(join(folder, "bridge.js"), await bundlePageScript(source("bridge")));
    writeFileSync(join(folder, "index.html"), "<!doctype html><title>Probe</title>");
    // The type makes Node load `main.js` as an ES module, which its top-level await needs.
    writeFileSync(join(folder, "package.json"), JSON.stringify({ type: "module", version: "1.2.3" }));
  });
  afterAll(() => rmSync(folder, { recursive: true }));

  async function launch(options?: LaunchOptions) {
    const app = await launchApp(entry, options);
    onTestFinished(app.stop);
    return app;
  }

  return { folder, entry, launch };
}
