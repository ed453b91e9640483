import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";

/** Resolves once no process named in `<dir>/users` has lived for `graceMs`, which outlasts a restart. */
export async function whenUnused(dir: string, graceMs = 10_000): Promise<void> {
  const usersDir = join(dir, "users");
  let lastUsedAt = performance.now();
  while (performance.now() - lastUsedAt < graceMs) {
    await delay(graceMs / 10);
    for (const name of existsSync(usersDir) ? readdirSync(usersDir) : []) {
      if (isAlive(Number(name))) lastUsedAt = performance.now();
      else rmSync(join(usersDir, name), { force: true });
    }
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
