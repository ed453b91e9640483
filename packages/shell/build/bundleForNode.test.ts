import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { bundleForNode } from "./pageScripts.mjs";

test("a stack of the bundled code names the function, and leads to its line in the sources", async () => {
  const folder = mkdtempSync(join(tmpdir(), "bundle-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const filler = Array.from({ length: 200 }, (_, index) => `export function filler${index}() {\n  return ${index};\n}`);
  const source = [...filler, "function fail(): never {", '  throw new Error("no stock");', "}", "fail();"].join("\n");
  writeFileSync(join(folder, "main.ts"), source);
  const outDir = join(folder, "out");
  await bundleForNode({ input: { main: join(folder, "main.ts") }, outDir });

  const run = (...flags: string[]) =>
    spawnSync(process.execPath, [...flags, join(outDir, "main.js")]).stderr.toString();
  expect(run()).toMatch(/at fail \(.*main\.js:\d+:\d+\)/);
  expect(run("--enable-source-maps")).toContain("main.ts:602:9");
  // Node prints the failing line.
  expect(run().length).toBeLessThan(1000);
  expect(readFileSync(join(outDir, "main.js"), "utf8")).toContain("function filler7(){return 7}\n");
});
