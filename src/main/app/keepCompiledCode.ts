import { readdirSync, rmSync } from "node:fs";
import module from "node:module";
import { join } from "node:path";

/** Since Node 22, which the types don't know yet. */
const { enableCompileCache }: { enableCompileCache?: (folder: string) => unknown } = module as object;

/**
 * Lets Node keep what it compiles from now on, so that the next start needn't do it again. Each build has its own
 * files, and so its own place.
 */
export function keepCompiledCode(folder: string, build: string): void {
  if (!enableCompileCache) return;
  try {
    for (const earlier of readdirSync(folder))
      if (earlier !== build) rmSync(join(folder, earlier), { recursive: true });
  } catch {
    // None yet, or it can't be removed, which costs only its space.
  }
  // Fails silently: the start is then as slow as without it.
  enableCompileCache(join(folder, build));
}
