import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";

/**
 * Resolves once no process named in `<dir>/users` has lived for `graceMs`, which outlasts a restart. Where the folder
 * has been deleted it doesn't wait: the next start is to begin with fresh data, and needs the port.
 */
export async function whenUnused(dir: string, graceMs = 10_000): Promise<void> {
  const usersDir = join(dir, "users");
  let users: string[] = [];
  let lastUsedAt = performance.now();
  while (performance.now() - lastUsedAt < graceMs) {
    await delay(graceMs / 10);
    const isDeleted = !existsSync(join(dir, "services.json"));
    // Whoever is named in a new folder waits for a new server.
    if (!isDeleted) users = existsSync(usersDir) ? readdirSync(usersDir) : [];
    const living = users.filter((name) => isAlive(Number(name)));
    if (living.length > 0) lastUsedAt = performance.now();
    else if (isDeleted) return;
    if (!isDeleted) for (const name of users) if (!living.includes(name)) rmSync(join(usersDir, name), { force: true });
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
