import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { ServiceAddress } from "@korvane/settings";
import type { KernelEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { KernelInfo } from "#shared/browser-mode/KernelInfo.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { BundledKernel } from "./BundledKernel.ts";
import { extractArchive } from "./extractArchive.ts";
import { getDirSize } from "./getDirSize.ts";
import { type InstalledKernel, KernelFolder, type KernelToInstall } from "./KernelFolder.ts";
import { KernelNotInstalledError } from "./KernelNotInstalledError.ts";
import { KernelStore } from "./KernelStore.ts";
import {
  KERNEL_AUTO_UPDATE_VARIABLE,
  KERNEL_BINARY_PATH_VARIABLE,
  type KernelEnvironment,
} from "./kernelEnvironment.ts";
import { kernelArchiveName, predictBinaryPath } from "./kernelLayout.ts";

export interface KernelManagerOptions {
  userDataDir: string;
  resourcesPath: string;
  isPackaged: boolean;
  kernelStore: ServiceAddress;
  platform: string;
  arch: string;
  /** Written to, and read by the launcher: both get the same object. */
  env: KernelEnvironment;
  fetch: typeof globalThis.fetch;
  now(): number;
  logBrowserMode: LogBrowserMode;
}

const BUNDLED = "bundled:";

/** Installs the Chromium build that our browsers run on: a release from its resources, others from the kernel store. */
export class KernelManager {
  private readonly folder: KernelFolder;
  private readonly bundled: BundledKernel;
  private readonly store: KernelStore;
  private readonly users = new Set<object>();
  private onEvent: (event: KernelEvent) => void = () => {};
  private installPromise: Promise<InstalledKernel> | undefined;

  constructor(private readonly options: KernelManagerOptions) {
    this.folder = new KernelFolder(join(options.userDataDir, "browser-mode", "kernel"), options);
    this.bundled = new BundledKernel(options.resourcesPath, options.platform);
    this.store = new KernelStore(options.kernelStore.url, options.fetch);
  }

  /** Once, before any install. Fails only on a platform for which there is no kernel. */
  async setupEnv(): Promise<void> {
    const { env, isPackaged, platform, logBrowserMode } = this.options;
    await this.folder.cleanupOrphanedTmpDirs().catch((error) => {
      logBrowserMode("warn", "[browser-mode] Failed to clear temporary extraction folder, ignoring:", error);
    });
    env[KERNEL_AUTO_UPDATE_VARIABLE] = "false";
    const comingVersion = isPackaged ? this.bundled.version() : undefined;
    const binaryPath =
      this.findInstalledBinaryPath() ??
      (comingVersion && predictBinaryPath(this.folder.versionDir(comingVersion), platform));
    if (binaryPath) env[KERNEL_BINARY_PATH_VARIABLE] = binaryPath;
    else delete env[KERNEL_BINARY_PATH_VARIABLE];
  }

  setEventCallback(callback: (event: KernelEvent) => void): void {
    this.onEvent = callback;
  }

  /** A release unpacks its kernel ahead of the first launch. Never fails. */
  async prepareOnAppStart(): Promise<void> {
    if (!this.options.isPackaged) return;
    try {
      this.publishReady(await this.ensureBinaryReady());
    } catch (error) {
      this.options.logBrowserMode("error", "[browser-mode] kernel prewarm failed:", error);
    }
  }

  async ensureReady(): Promise<void> {
    const kernel = await this.ensureBinaryReady();
    if (existsSync(kernel.binaryPath)) return this.publishReady(kernel);
    this.onEvent({ type: "kernel:need-download" });
    throw new KernelNotInstalledError();
  }

  /** For as long as a browser runs: no kernel is removed until the returned function is called. */
  retain(): () => void {
    const user = {};
    this.users.add(user);
    return () => void this.users.delete(user);
  }

  async getInfo(): Promise<KernelInfo> {
    const { isPackaged, platform } = this.options;
    const sizeBytes = await getDirSize(this.folder.path);
    return {
      directory: this.folder.path,
      installed: Boolean(this.findInstalledBinaryPath()) || (isPackaged && this.bundled.hasSource()),
      version: (isPackaged ? this.bundled.version() : undefined) ?? this.folder.installedVersion(),
      platform,
      sizeBytes,
    };
  }

  async clearKernel(): Promise<void> {
    if (this.users.size > 0) throw new Error("KERNEL_IN_USE");
    this.installPromise = undefined;
    await this.folder.clear();
    delete this.options.env[KERNEL_BINARY_PATH_VARIABLE];
  }

  private findInstalledBinaryPath(): string | undefined {
    const installed = this.folder.installedKernel();
    if (!this.options.isPackaged) return installed?.binaryPath;
    const version = this.bundled.version();
    return version && this.serves(installed, { version, source: BUNDLED + version }) ? installed.binaryPath : undefined;
  }

  /** Whoever asks while an install runs waits for that one. */
  private ensureBinaryReady(): Promise<InstalledKernel> {
    if (this.installPromise) return this.installPromise;
    const start = this.options.isPackaged ? this.ensurePackagedKernelInstalled : this.ensureDownloadedKernelInstalled;
    const install = start.call(this).finally(() => {
      if (this.installPromise === install) this.installPromise = undefined;
    });
    this.installPromise = install;
    return install;
  }

  private async ensurePackagedKernelInstalled(): Promise<InstalledKernel> {
    const version = this.bundled.version();
    if (!version) throw new Error("BUNDLED_KERNEL_VERSION_MISSING");
    if (!this.bundled.hasSource()) throw new Error("BUNDLED_KERNEL_SOURCE_MISSING");
    const archive = this.bundled.archive();
    return this.ensureVersionInstalled({
      version,
      source: BUNDLED + version,
      fill: (stagingDir) => (archive ? this.extract(archive, stagingDir) : this.bundled.copyUnpackedTo(stagingDir)),
    });
  }

  private async ensureDownloadedKernelInstalled(): Promise<InstalledKernel> {
    const platformKey = this.folder.platformKey();
    let version: string;
    try {
      if (!this.options.kernelStore.configured) throw new Error("No kernel store is set (KORVANE_KERNEL_BASE)");
      version = await this.store.fetchRequiredVersion(platformKey);
    } catch (error) {
      const installed = this.folder.installedKernel();
      if (!installed) throw error;
      this.options.logBrowserMode("warn", "[browser-mode] kernel store unavailable; using the installed kernel", error);
      return installed;
    }
    return this.ensureVersionInstalled({
      version,
      source: `downloaded:${this.store.ossBase}:${version}`,
      fill: (stagingDir) => this.downloadKernel(`${platformKey}/${version}`, stagingDir),
    });
  }

  private async downloadKernel(storeFolder: string, stagingDir: string): Promise<void> {
    const name = kernelArchiveName(this.options.platform);
    const archive = join(stagingDir, name);
    await this.store.downloadArchive(`${storeFolder}/${name}`, archive, (event) => this.onEvent(event));
    await this.extract(archive, stagingDir);
    await rm(archive);
  }

  private extract(archive: string, targetDir: string): Promise<void> {
    this.onEvent({ type: "kernel:extracting" });
    return extractArchive(archive, targetDir);
  }

  private async ensureVersionInstalled(wanted: KernelToInstall): Promise<InstalledKernel> {
    const installed = this.folder.installedKernel();
    // The same version from another source would replace the very folder that a browser runs from.
    if (this.users.size > 0 && installed?.version === wanted.version) return installed;
    if (this.serves(installed, wanted)) return installed;
    const kernel = await this.folder.install(wanted);
    // A browser may still run on an old version, which then goes with the next install.
    if (this.users.size === 0) await this.folder.pruneOtherVersions(wanted.version);
    return kernel;
  }

  /** A development build takes a bundled kernel of the wanted version too; a release never runs a downloaded one. */
  private serves(
    installed: InstalledKernel | undefined,
    wanted: { version: string; source: string },
  ): installed is InstalledKernel {
    if (installed?.version !== wanted.version) return false;
    if (installed.source === wanted.source) return true;
    if (!installed.source?.startsWith(BUNDLED)) return false;
    return !this.options.isPackaged || installed.source.endsWith(`:${wanted.version}`);
  }

  private publishReady({ binaryPath, version }: InstalledKernel): void {
    this.options.env[KERNEL_BINARY_PATH_VARIABLE] = binaryPath;
    this.onEvent({ type: "kernel:ready", version, platform: this.options.platform });
  }
}
