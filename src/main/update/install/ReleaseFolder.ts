import { execFile } from "node:child_process";
import { lstatSync, readdirSync, readlinkSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { chmod, copyFile, mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { flushFolder, readJsonFile } from "@korvane/files";
import { isNewerVersion, isVersion } from "../feed/compareVersions.ts";

const run = promisify(execFile);
const LAUNCHER = "korvane";
const CURRENT = "current";
const PREVIOUS = "previous";
const FAILED = "failed";
const USELESS = "useless";
const UNPACKING = ".unpacking";

export interface InstalledVersion {
  version: string;
  /** Its folder. */
  app: string;
  /** What runs it. */
  program: string;
}

/**
 * Where a release for Linux lies (scripts/release.mjs packs it): a folder for each version, the link `current` to the
 * one that runs, and the script `korvane`, which starts that one. So an update is one link that points elsewhere. Until
 * the new version has proved itself, the link `previous` names the last one that did, which watches over it
 * (VersionTrial). Only a proved version deletes another.
 */
export class ReleaseFolder {
  /** What starts the current version, also after an update. */
  readonly launcher: string;
  /** The version that was put beside the running one, and is to stay. */
  private successor: string | undefined;

  constructor(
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

  get current(): InstalledVersion {
    return this.installed(this.linked(CURRENT) ?? "");
  }

  get running(): InstalledVersion {
    return this.installed(this.runningName);
  }

  /** The current version has yet to prove itself. */
  get isOnTrial(): boolean {
    return this.linked(PREVIOUS) !== undefined;
  }

  /** Puts the archive's version beside the running one. */
  async unpack(archive: string, version: string): Promise<void> {
    this.successor = version;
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
    // Whoever installs one that has failed wants it to be tried again.
    for (const name of [FAILED, USELESS]) if (this.linked(name) === version) rmSync(join(this.root, name));
    // A running version that hasn't proved itself is no way back.
    if (!this.linked(PREVIOUS)) this.link(PREVIOUS, this.runningName);
    this.link(CURRENT, version);
  }

  /** The current version has failed, and the running one, which it had replaced, takes its place again. */
  goBack(): void {
    this.link(FAILED, this.current.version);
    renameSync(join(this.root, PREVIOUS), join(this.root, CURRENT));
  }

  /** Somebody has quit the current version before there was anything to use. At the second time it has failed. */
  noteUselessStart(): void {
    const { version } = this.current;
    this.link(this.linked(USELESS) === version ? FAILED : USELESS, version);
  }

  /** The last version that had to give way here. */
  get failedVersion(): string | undefined {
    return this.linked(FAILED);
  }

  /** The running version has proved itself. Others go, and what an interrupted update has left. */
  async confirm(): Promise<void> {
    // An update has been installed meanwhile.
    if (this.linked(CURRENT) !== this.runningName) return;
    for (const name of [PREVIOUS, USELESS]) rmSync(join(this.root, name), { force: true });
    const { failedVersion } = this;
    if (failedVersion && !isNewerVersion(failedVersion, this.runningName)) rmSync(join(this.root, FAILED));
    await this.renewLauncher();
    for (const name of readdirSync(this.root)) {
      const isLeftover = isVersion(name) ? name !== this.runningName : name === UNPACKING && !this.successor;
      if (isLeftover && name !== this.successor) await rm(join(this.root, name), { recursive: true, force: true });
    }
  }

  /** An update brings only its own folder. A shell that still reads the old script keeps it. */
  private async renewLauncher(): Promise<void> {
    const draft = join(this.root, `.${LAUNCHER}`);
    await copyFile(join(this.root, this.runningName, "resources/launcher.sh"), draft);
    await chmod(draft, 0o755);
    await rename(draft, this.launcher);
  }

  private installed(version: string): InstalledVersion {
    const app = join(this.root, version);
    return { version, app, program: join(app, "node") };
  }

  private linked(name: string): string | undefined {
    const path = join(this.root, name);
    return lstatSync(path, { throwIfNoEntry: false }) && basename(readlinkSync(path));
  }

  private link(name: string, version: string): void {
    const draft = join(this.root, `.${name}`);
    rmSync(draft, { force: true });
    symlinkSync(version, draft);
    renameSync(draft, join(this.root, name));
  }
}
