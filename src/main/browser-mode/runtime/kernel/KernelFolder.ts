import { writeFileSync } from "node:fs";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { findStorageTrouble, retryTransientFileOp } from "@korvane/files";
import { KernelNotInstalledError } from "./KernelNotInstalledError.ts";
import { findBinaryInDir, getKernelPlatformKey } from "./kernelLayout.ts";
import { readMarker } from "./readMarker.ts";

export interface InstalledKernel {
  binaryPath: string;
  version: string;
  /** "bundled:…" or "downloaded:…". */
  source: string | undefined;
}

export interface KernelToInstall {
  version: string;
  source: string;
  /** Leaves the unpacked kernel in the folder. */
  fill(stagingDir: string): Promise<void>;
}

const VERSION_MARKER = ".installed-version";
const SOURCE_MARKER = ".installed-source";

/** The installed kernels on disk. A new one is unpacked aside and moved into place only when it is whole. */
export class KernelFolder {
  private readonly stagingRoot: string;

  constructor(
    readonly path: string,
    private readonly machine: { platform: string; arch: string; now(): number },
  ) {
    this.stagingRoot = join(path, ".tmp");
  }

  platformKey(): string {
    return getKernelPlatformKey(this.machine.platform, this.machine.arch);
  }

  versionDir(version: string): string {
    return join(this.platformDir(), version);
  }

  installedVersion(): string | undefined {
    return readMarker(join(this.platformDir(), VERSION_MARKER));
  }

  installedKernel(): InstalledKernel | undefined {
    const version = this.installedVersion();
    const binaryPath = version && findBinaryInDir(this.versionDir(version), this.machine.platform);
    if (!binaryPath) return undefined;
    return { binaryPath, version, source: readMarker(join(this.platformDir(), SOURCE_MARKER)) };
  }

  async install({ version, source, fill }: KernelToInstall): Promise<InstalledKernel> {
    const stagingName = `${this.platformKey()}-${version}-${process.pid}-${this.machine.now()}.staging`;
    const stagingDir = join(this.stagingRoot, stagingName);
    const versionDir = this.versionDir(version);
    await removeFolder(stagingDir);
    await mkdir(stagingDir, { recursive: true });
    try {
      await fill(stagingDir);
      this.requireBinaryIn(stagingDir);
      // A removal that is cut short may leave the binary, and the rest must not pass for a kernel then.
      if (this.installedVersion() === version) await rm(join(this.platformDir(), VERSION_MARKER));
      await removeFolder(versionDir);
      await mkdir(this.platformDir(), { recursive: true });
      await retryTransientFileOp(() => rename(stagingDir, versionDir));
      writeFileSync(join(this.platformDir(), VERSION_MARKER), version);
      writeFileSync(join(this.platformDir(), SOURCE_MARKER), source);
      return { binaryPath: this.requireBinaryIn(versionDir), version, source };
    } catch (error) {
      // Asked before the removal makes room again: whatever unpacks may not tell why it failed.
      const isDiskFull = findStorageTrouble(stagingDir) === "disk-full";
      // What stays is removed at the next start.
      await removeFolder(stagingDir).catch(() => {});
      throw isDiskFull ? new Error("ENOSPC: no room for the kernel", { cause: error }) : error;
    }
  }

  /** Never fails: an old version that stays only takes room. */
  async pruneOtherVersions(keptVersion: string): Promise<void> {
    const entries = await readdir(this.platformDir(), { withFileTypes: true }).catch(() => []);
    const others = entries.filter((entry) => entry.isDirectory() && entry.name !== keptVersion);
    await Promise.allSettled(others.map(({ name }) => removeFolder(this.versionDir(name))));
  }

  cleanupOrphanedTmpDirs(): Promise<void> {
    return removeFolder(this.stagingRoot);
  }

  clear(): Promise<void> {
    return removeFolder(this.path);
  }

  private platformDir(): string {
    return join(this.path, this.platformKey());
  }

  private requireBinaryIn(folder: string): string {
    const binaryPath = findBinaryInDir(folder, this.machine.platform);
    if (!binaryPath) throw new KernelNotInstalledError();
    return binaryPath;
  }
}

function removeFolder(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2 });
}
