import { existsSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** Where a path really leads, also when its end doesn't exist yet: a link in the workspace may point out of it. */
export function realPathOf(path: string): string {
  if (existsSync(path)) return realpathSync.native(path);
  return dirname(path) === path ? path : join(realPathOf(dirname(path)), basename(path));
}
