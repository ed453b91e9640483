import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { copyApplication, PROJECT } from "./copyApplication.ts";

/** A copy of the built application whose page also holds stand-ins: those that this file's `addStandIns` adds. */
export async function buildWithStandIns(fixture = "addStandIns.fixture.tsx") {
  const { dist, ...copy } = copyApplication(["main", "bridge"]);
  const vite = join(PROJECT, "node_modules/vite/bin/vite.js");
  const config = join(import.meta.dirname, "vite.config.ts");
  // Two files' builds may run side by side: each has a folder of its own.
  const args = ["build", "--bypass-lock", "-c", config, "--outDir", join(dist, "renderer")];
  await promisify(execFile)(process.execPath, [vite, ...args], {
    env: { ...process.env, NODE_ENV: "production", STAND_INS: fixture },
  });
  return copy;
}
