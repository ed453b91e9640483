import { execFile } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

const PROJECT = join(import.meta.dirname, "../..");

/** A copy of the built application whose page also holds the stand-ins. dist/ itself never gets any test code. */
export async function buildWithStandIns() {
  const copy = mkdtempSync(join(tmpdir(), "korvane-stand-ins-"));
  for (const name of ["node_modules", "resources", "package.json"]) symlinkSync(join(PROJECT, name), join(copy, name));
  // Not linked: the main process finds its pages from where its script really lies.
  for (const name of ["dist/main", "dist/bridge"]) cpSync(join(PROJECT, name), join(copy, name), { recursive: true });

  const vite = join(PROJECT, "node_modules/vite/bin/vite.js");
  const config = join(import.meta.dirname, "vite.config.ts");
  await promisify(execFile)(process.execPath, [vite, "build", "-c", config, "--outDir", join(copy, "dist/renderer")], {
    env: { ...process.env, NODE_ENV: "production" },
  });
  return { mainScript: join(copy, "dist/main/main.js"), remove: () => rmSync(copy, { recursive: true, force: true }) };
}
