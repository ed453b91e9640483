import { isAbsolute, relative, sep } from "node:path";

/** Also for the folder itself. Goes by the paths alone, so links have to be resolved before. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
