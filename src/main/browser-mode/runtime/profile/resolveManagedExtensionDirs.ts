import { realpath, stat } from "node:fs/promises";
import { isAbsolute, relative, sep } from "node:path";

/** The real folders of the extensions that a store loads: ours first, if there is one, then the managed plugins. */
export async function resolveManagedExtensionDirs(
  extensionDir: string | undefined,
  managedPaths: readonly string[],
  managedCacheDir: string,
): Promise<string[]> {
  const ours = extensionDir ? [await realpath(extensionDir)] : [];
  const plugins = uniqueExtensionPaths(managedPaths).filter((path) => path !== extensionDir);
  const pluginDirs = await Promise.all(plugins.map((path) => resolvePluginDir(path, managedCacheDir)));
  return uniqueExtensionPaths([...ours, ...pluginDirs]);
}

async function resolvePluginDir(path: string, managedCacheDir: string): Promise<string> {
  const folder = await realpath(path);
  const below = relative(await realpath(managedCacheDir), folder);
  if (!below || below.split(sep)[0] === ".." || isAbsolute(below)) {
    throw new Error("Managed browser extension must belong to the managed cache");
  }
  if (!(await stat(folder)).isDirectory()) throw new Error("Browser extension directory required");
  return folder;
}

/** The browser gets them joined by commas, so a comma in one would name a further folder. */
function uniqueExtensionPaths(paths: readonly string[]): string[] {
  if (paths.some((path) => /[,\p{Cc}]/u.test(path))) throw new Error("Invalid browser extension path");
  return [...new Set(paths)];
}
