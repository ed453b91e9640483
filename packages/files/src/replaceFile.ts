import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { access, constants, copyFile, mkdir, realpath, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { retryTransientFileOp } from "./fileErrors.ts";

export interface ReplaceFileOptions {
  /** Permissions of the new file; 0o600 for one that holds a secret. */
  mode?: number;
  /** The name of the file written first, where something else watches the folder and knows that name. */
  temporaryName?: string;
}

/**
 * Writes beside the file, flushes, and renames over it: whatever happens, a reader finds the old content or the new.
 * Missing folders are made. Calls for one path that overlap end in any order, so a caller with several queues them.
 */
export function replaceFile(path: string, content: string | Uint8Array, options: ReplaceFileOptions = {}) {
  const sibling = temporarySibling(path, options);
  return replaceBy(sibling, path, () => writeFile(sibling, content, { mode: options.mode, flag: "wx", flush: true }));
}

/** Copies over a file, or over what a link there leads to. `copyFile` deletes what it can't replace; this leaves it. */
export async function replaceByCopy(path: string, source: string): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const takesNewFiles = await access(dirname(target), constants.W_OK).then(
    () => true,
    () => false,
  );
  if (!takesNewFiles) return copyFile(source, target);
  const sibling = temporarySibling(target);
  await replaceBy(sibling, target, () => copyFile(source, sibling));
}

async function replaceBy(sibling: string, path: string, write: () => Promise<void>): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  try {
    await write();
    await retryTransientFileOp(() => rename(sibling, path));
  } catch (error) {
    await rm(sibling, { force: true });
    throw error;
  }
}

/** `replaceFile` for where nothing can be awaited: at load, in a crash handler, at exit. It doesn't retry. */
export function replaceFileSync(path: string, content: string | Uint8Array, options: ReplaceFileOptions = {}): void {
  const sibling = temporarySibling(path, options);
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(sibling, content, { mode: options.mode, flag: "wx", flush: true });
    renameSync(sibling, path);
  } catch (error) {
    rmSync(sibling, { force: true });
    throw error;
  }
}

function temporarySibling(path: string, { temporaryName }: ReplaceFileOptions = {}): string {
  // Not behind the file's own name, which may be as long as a name can be.
  return join(dirname(path), temporaryName ?? `${randomUUID()}.tmp`);
}
