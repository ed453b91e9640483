// Builds the pages with the stand-ins into the folder, unless they are there from the same sources.
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const [folder = "", sources = ""] = process.argv.slice(2);
const stamp = join(folder, "sources");
if (!existsSync(stamp) || readFileSync(stamp, "utf8") !== sources) {
  rmSync(stamp, { force: true });
  const vite = join(import.meta.dirname, "../../node_modules/vite/bin/vite.js");
  const config = join(import.meta.dirname, "vite.config.ts");
  // The application's own build may run beside this one.
  const args = ["build", "--bypass-lock", "-c", config, "--outDir", join(folder, "renderer")];
  execFileSync(process.execPath, [vite, ...args]);
  writeFileSync(stamp, sources);
}
