import { createHash, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { isInside } from "@korvane/files";
import { isFolderId } from "../../ground/store/CompanyFolder.ts";

/** A folder's files by their paths inside it. */
export type SkillFiles = Record<string, string | Buffer>;

const TRASH = ".trash-";

/** Where a company's skills lie, and how a folder of them is replaced as a whole. */
export class SkillFolders {
  readonly root: string;
  readonly personal: string;
  #lastCopy = Promise.resolve();

  constructor(companyFolder: string) {
    this.root = join(companyFolder, "skills");
    this.personal = join(this.root, "personal");
  }

  ofPlugin(plugin: string): string {
    if (!isFolderId(plugin)) throw new Error(`"${plugin}" can't be a plugin's name`);
    return join(this.root, `plugin-${plugin}`);
  }

  get plugins(): string[] {
    return namesIn(this.root).flatMap((name) => /^plugin-([a-z][a-z0-9-]*)$/.exec(name)?.[1] ?? []);
  }

  /** Both codes may come from the network, so only their digest is used. */
  ofSynced(source: string, code: string): string {
    const digest = createHash("sha256").update(JSON.stringify([source, code]));
    return join(this.root, "synced", digest.digest("hex").slice(0, 24));
  }

  /** What was there stays until every new file is written. */
  put(folder: string, files: SkillFiles): void {
    const staging = join(this.root, ".staging");
    const [fresh, old] = [join(staging, "new"), join(staging, "old")];
    this.remove(staging);
    try {
      mkdirSync(fresh, { recursive: true });
      for (const [relativePath, content] of Object.entries(files)) {
        const path = resolve(fresh, relativePath);
        if (!isInside(fresh, path)) throw new Error(`"${relativePath}" leads out of the skill's folder`);
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, content, { flush: true });
      }
      mkdirSync(dirname(folder), { recursive: true });
      if (existsSync(folder)) renameSync(folder, old);
      renameSync(fresh, folder);
    } finally {
      if (existsSync(old) && !existsSync(folder)) renameSync(old, folder);
      this.remove(staging);
    }
  }

  /**
   * A folder may hold thousands of files, and the chats go on meanwhile. They keep their right to run. `place` moves the
   * finished copy to where it belongs.
   */
  copy(from: string, place: (copy: string) => void): Promise<void> {
    const copy = join(this.root, ".copy");
    const copied = this.#lastCopy.then(async () => {
      // What a quit has left of an earlier one.
      await rm(copy, { recursive: true, force: true });
      for (const path of filePathsIn(from)) {
        await mkdir(dirname(join(copy, path)), { recursive: true });
        await copyFile(join(from, path), join(copy, path));
      }
      place(copy);
    });
    this.#lastCopy = copied.catch(() => {});
    return copied;
  }

  /** All of it or nothing: half a folder would be no skill, and still keep its name taken. */
  remove(folder: string): void {
    if (!existsSync(folder)) return;
    renameSync(folder, join(this.root, TRASH + randomUUID()));
    // It may hold thousands of files. One that is held open goes with the next removal.
    const removed = namesIn(this.root).filter((name) => name.startsWith(TRASH));
    for (const name of removed) rm(join(this.root, name), { recursive: true, force: true }).catch(() => {});
  }
}

export const namesIn = (folder: string) => (existsSync(folder) ? readdirSync(folder).sort() : []);

/** Sorted, with "/" between the folders. Links are left out: they may lead anywhere. */
export function filePathsIn(folder: string): string[] {
  // Not readdir's own recursion, which follows links in some versions of Node.
  const paths = readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    if (entry.isDirectory()) return filePathsIn(join(folder, entry.name)).map((path) => `${entry.name}/${path}`);
    return entry.isFile() ? [entry.name] : [];
  });
  return paths.sort();
}

export function readSkillFiles(folder: string): SkillFiles {
  return Object.fromEntries(filePathsIn(folder).map((path) => [path, readFileSync(join(folder, path))]));
}
