import { cpSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export const PROJECT = join(import.meta.dirname, "../..");

/** A copy of these folders of dist/ that a test may change. dist/ itself never gets any test code. */
export function copyApplication(folders: string[]) {
  const copy = mkdtempSync(join(tmpdir(), "korvane-stand-ins-"));
  const dist = join(copy, "dist");
  for (const name of ["node_modules", "resources", "package.json"]) symlinkSync(join(PROJECT, name), join(copy, name));
  // Not linked: the main process finds its pages from where its script really lies.
  for (const name of folders) cpSync(join(PROJECT, "dist", name), join(dist, name), { recursive: true });
  return {
    dist,
    mainScript: join(dist, "main/main.js"),
    remove: () => rmSync(copy, { recursive: true, force: true }),
  };
}
