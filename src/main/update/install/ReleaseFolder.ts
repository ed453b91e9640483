import { execFile } from "node:child_process";
import { lstatSync, readdirSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { flushFolder, readJsonFile } from "@korvane/files";
import { isVersion } from "../feed/compareVersions.ts";

const run = promisify(execFile);
const LAUNCHER = "korvane";
const CURRENT = "current";
const UNPACKING = ".unpacking";

/**
 * Where a release for Linux lies (scripts/release.mjs packs it): a folder for each version, the link `current` to the
 * one that runs, and the script `korvane`, which starts that one. So an update is one link that points elsewhere.
 */
export class ReleaseFolder {
  /** What starts the current version, also after an update. */
  readonly launcher: string;

  private constructor(
    private readonly root: string,
    /** What the running version's folder is called. Its files are still being read. */
    private readonly runningName: string,
  ) {
    this.launcher = join(root, LAUNCHER);
  }

  /** Nothing when the application was put somewhere else, or isn't the version that would start next. */
  static around(appPath: string): ReleaseFolder | undefined {
    const root = dirname(appPath);
    try {
      const running = realpathSync(appPath);
      return realpathSync(join(root, CURRENT)) === running ? new ReleaseFolder(root, basename(running)) : undefined;
    } catch {
      return undefined;
    }
  }

  /** Puts the archive's version beside the running one. */
  async unpack(archive: string, version: string): Promise<void> {
    const draft = join(this.root, UNPACKING);
    await rm(draft, { recursive: true, force: true });
    await mkdir(draft);
    try {
      const member = `${LAUNCHER}/${version}`;
      await run("tar", ["-xzf", archive, "-C", draft, "--strip-components=2", "--no-same-owner", member]);
      if (Object(readJsonFile(join(draft, "package.json"))).version !== version) {
        throw new Error(`The archive doesn't hold version ${version}`);
      }
      // Once the link points there, a power cut must not leave empty files behind it.
      await run("sync", ["-f", draft]);
      const folder = join(this.root, version);
      await rm(folder, { recursive: true, force: true });
      await rename(draft, folder);
      await flushFolder(this.root);
    } catch (error) {
      await rm(draft, { recursive: true, force: true });
      throw error;
    }
  }

  /** From here on the launcher starts that version. */
  activate(version: string): void {
    const draft = join(this.root, `.${CURRENT}`);
    rmSync(draft, { force: true });
    symlinkSync(version, draft);
    renameSync(draft, join(this.root, CURRENT));
  }

  /** Earlier versions, and what an interrupted update has left. */
  async removeOthers(): Promise<void> {
    const leftovers = readdirSync(this.root).filter(
      (name) =>
        name === UNPACKING ||
        (isVersion(name) && name !== this.runningName && lstatSync(join(this.root, name)).isDirectory()),
    );
    for (const name of leftovers) await rm(join(this.root, name), { recursive: true, force: true });
  }
}
