import { spawnSync } from "node:child_process";
import { join } from "node:path";

/** Whole-application tests run what is in dist/. */
export default function buildFirst(): void {
  buildFor({});
}

/** Builds what such an environment asks for, too. The build gets a process of its own: it must not see NODE_ENV=test. */
export function buildFor(env: Record<string, string>): void {
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, "../scripts/build.mjs")], {
    stdio: "inherit",
    env: { ...process.env, NODE_ENV: "production", ...env },
  });
  if (status !== 0) throw new Error("The build failed.");
}
