import { spawn } from "node:child_process";
import { rm } from "node:fs/promises";
import { systemErrorCode } from "@korvane/files";
import type { App, Platform } from "@korvane/shell";
import type { Installation } from "./Installation.ts";
import type { ReleaseFolder } from "./ReleaseFolder.ts";
import { claimTrial } from "./VersionTrial.ts";

const NO_WRITE_ACCESS = ["EACCES", "EPERM", "EROFS"];

export function createInstallation(
  platform: Platform,
  app: Pick<App, "relaunch" | "quit">,
  releaseFolder: ReleaseFolder | undefined,
): Installation {
  if (platform === "linux") return new LinkedRelease(app, releaseFolder);
  return new SystemInstaller(app);
}

class LinkedRelease implements Installation {
  private prepared: { version: string } | { trouble: unknown } = { trouble: new Error("No release was prepared") };

  constructor(
    private readonly app: Pick<App, "relaunch" | "quit">,
    private readonly folder: ReleaseFolder | undefined,
  ) {}

  async prepare(file: string, version: string): Promise<void> {
    try {
      if (!this.folder) throw new Error("The application doesn't run from a release folder");
      await this.folder.unpack(file, version);
      await rm(file, { force: true });
      this.prepared = { version };
    } catch (trouble) {
      // Downloading again wouldn't help here: the user is told when installing, with the way to the download page.
      if (this.folder && !NO_WRITE_ACCESS.includes(systemErrorCode(trouble) ?? "")) throw trouble;
      this.prepared = { trouble };
    }
  }

  install(): void {
    if (!this.folder || "trouble" in this.prepared) throw Object(this.prepared).trouble;
    // Whoever starts the application before this one has ended only waits for that.
    void claimTrial(this.folder.launcher);
    this.folder.activate(this.prepared.version);
    this.app.relaunch([], this.folder.launcher);
    this.app.quit();
  }
}

/** Windows: the download is an installer that replaces the application and starts it. On macOS the system installs. */
class SystemInstaller implements Installation {
  private file: string | undefined;

  constructor(private readonly app: Pick<App, "quit">) {}

  async prepare(file: string): Promise<void> {
    this.file = file;
  }

  install(): void {
    if (this.file) startProgram(this.file, ["/S", "--run-after"]);
    this.app.quit();
  }
}

/** Fails at once when it can't be started: a virus scanner, say, may have taken it away since the download. */
function startProgram(file: string, args: string[]): void {
  const program = spawn(file, args, { detached: true, stdio: "ignore" });
  // It is told a moment later, too, and would end this process.
  program.on("error", () => {});
  if (program.pid === undefined) throw new Error("The installer can't be started");
  program.unref();
}
