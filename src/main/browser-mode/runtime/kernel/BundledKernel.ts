import { existsSync } from "node:fs";
import { cp, readdir } from "node:fs/promises";
import { join } from "node:path";
import { findBinaryInDir, isKernelVersion, kernelArchiveName } from "./kernelLayout.ts";
import { readMarker } from "./readMarker.ts";

const VERSION_FILE = "version.txt";

/** The kernel that a release ships in its resources, as an archive or unpacked. */
export class BundledKernel {
  private readonly folder: string;

  constructor(
    resourcesPath: string,
    private readonly platform: string,
  ) {
    this.folder = join(resourcesPath, "bundled-chromium");
  }

  version(): string | undefined {
    const version = readMarker(join(this.folder, VERSION_FILE));
    return version && isKernelVersion(version) ? version : undefined;
  }

  archive(): string | undefined {
    const path = join(this.folder, kernelArchiveName(this.platform));
    return existsSync(path) ? path : undefined;
  }

  hasSource(): boolean {
    return Boolean(this.archive() ?? findBinaryInDir(this.folder, this.platform));
  }

  async copyUnpackedTo(targetDir: string): Promise<void> {
    const names = (await readdir(this.folder)).filter((name) => name !== VERSION_FILE);
    // The links inside a macOS bundle are relative, and must not come to point back into the resources.
    const options = { recursive: true, verbatimSymlinks: true };
    await Promise.all(names.map((name) => cp(join(this.folder, name), join(targetDir, name), options)));
  }
}
