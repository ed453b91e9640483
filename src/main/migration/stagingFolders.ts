import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";

const PREFIXES = { tables: "korvane-migration-snapshot-", conversations: "korvane-agent-store-" };

/** Gives the work a folder of its own for copies of the earlier product's data, and removes it afterwards. */
export async function withStagingFolder<Result>(
  parent: string,
  purpose: keyof typeof PREFIXES,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  mkdirSync(parent, { recursive: true });
  const folder = mkdtempSync(join(parent, PREFIXES[purpose]));
  try {
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** After a migration whose process was killed. */
export function removeLeftStagingFolders(parent: string): void {
  const isLeft = (name: string) => Object.values(PREFIXES).some((prefix) => name.startsWith(prefix));
  for (const name of readdirSync(parent).filter(isLeft)) rmSync(join(parent, name), { recursive: true, force: true });
}
