import { readFile } from "node:fs/promises";
import { extname, join, resolve, sep } from "node:path";
import { type Answer, NOT_FOUND } from "./answers.ts";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "application/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
};

/** A file inside the folder, by its percent-encoded path. Whatever is wrong with that, it isn't found. */
export async function staticFile(baseDir: string, encodedPath: string): Promise<Answer> {
  try {
    const file = resolve(join(baseDir, decodeURIComponent(encodedPath)));
    if (!file.startsWith(resolve(baseDir) + sep)) return NOT_FOUND;
    const contentType = CONTENT_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream";
    return { status: 200, headers: { "Content-Type": contentType }, body: await readFile(file) };
  } catch {
    return NOT_FOUND;
  }
}
