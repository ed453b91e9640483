import { execFile } from "node:child_process";
import { lstatSync, readdirSync, readlinkSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { chmod, copyFile, mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { flushFolder, readJsonFile } from "@korvane/files";
import { isVersion } from "../feed/compareVersions.ts";

const run = promisify(execFile);
const LAUNCHER = "korvane";
const CURRENT = "current";
const PREVIOUS = "previous";
const FAILED = "failed";
const UNPACKING = ".unpacking";

/**
 * Where a release for Linux lies (scripts/release.mjs packs it): a folder for each version, the link `current` to the
 * one that runs, and the script `korvane`, which starts that one. So an update is one link that points elsewhere. Until
 * the new version has shown that it works, the link `previous` keeps the way back (resources/launcher.sh).
 */
export class ReleaseFolder {
  /** What starts the current version, also after an update. */
  readonly launcher: string;
  /** Another version has been put beside the running one, and is to stay. */
  private hasSuccessor = false;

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
    this.hasSuccessor = true;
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
    this.link(PREVIOUS, this.runningName);
    this.link(CURRENT, version);
  }

  /** The version that didn't start, so that this one runs again. It is told once. */
  takeFailedVersion(): string | undefined {
    const path = join(this.root, FAILED);
    if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
    const version = basename(readlinkSync(path));
    rmSync(path);
    return version;
  }

  /** The running version works: nothing goes back from here. Earlier ones go, and what an interrupted update has left. */
  async confirm(): Promise<void> {
    if (this.hasSuccessor) return;
    rmSync(join(this.root, PREVIOUS), { force: true });
    await this.renewLauncher();
    const leftovers = readdirSync(this.root).filter(
      (name) =>
        name === UNPACKING ||
        (isVersion(name) && name !== this.runningName && lstatSync(join(this.root, name)).isDirectory()),
    );
    for (const name of leftovers) await rm(join(this.root, name), { recursive: true, force: true });
  }

  /** An update brings only its own folder. A shell that still reads the old script keeps it. */
  private async renewLauncher(): Promise<void> {
    const draft = join(this.root, `.${LAUNCHER}`);
    await copyFile(join(this.root, this.runningName, "resources/launcher.sh"), draft);
    await chmod(draft, 0o755);
    await rename(draft, this.launcher);
  }

  private link(name: string, version: string): void {
    const draft = join(this.root, `.${name}`);
    rmSync(draft, { force: true });
    symlinkSync(version, draft);
    renameSync(draft, join(this.root, name));
  }
}
