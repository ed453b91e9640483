import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { escapeRegExp } from "es-toolkit";
import type { RuntimeLog } from "../RuntimeLog.ts";
import { type SystemProcesses, signalNativeProcessGroup, taskkillArguments } from "./SystemProcesses.ts";

const STALE_PROFILE_LOCK_FILES = ["lockfile", "SingletonLock", "SingletonSocket", "SingletonCookie"];
const TERMINATION_WAIT_MS = 5000;
const POLL_MS = 200;
const COMMAND_MS = 2000;
const POWERSHELL_MS = 8000;

/** The processes whose command line names one profile folder, whoever started them. */
export class ProfileProcesses {
  constructor(
    readonly profileDir: string,
    private readonly parts: { system: SystemProcesses; log: RuntimeLog; now(): number },
  ) {}

  /** Nothing when the system couldn't tell. */
  async resolveNativeBrowserPids(): Promise<number[] | undefined> {
    try {
      const lines = this.parts.system.platform === "win32" ? await this.listOnWindows() : await this.listWithPs();
      // A signal to the group of process 1 would reach every process that we may end.
      return [...new Set(lines.map((line) => Number.parseInt(line, 10)).filter((pid) => pid > 1))];
    } catch (error) {
      const { profileDir } = this;
      this.parts.log("warn", "[korvane][native-lifecycle] failed to resolve native browser pids", {
        profileDir,
        error,
      });
      return undefined;
    }
  }

  /** Ends a browser that an earlier run left behind: a new one would only hand its address over to it, and exit. */
  async terminateStaleNativeProfile(): Promise<void> {
    if (!(await this.terminateStaleProfileProcesses())) return;
    await Promise.all(STALE_PROFILE_LOCK_FILES.map((name) => this.removeLock(join(this.profileDir, name))));
  }

  /** True when none is left, false when the system couldn't tell. Fails when one survives. */
  async terminateStaleProfileProcesses(): Promise<boolean> {
    const { profileDir } = this;
    let pids = await this.resolveNativeBrowserPids();
    if (pids?.length) {
      const details = { profileDir, candidatePids: pids };
      this.parts.log("warn", "[korvane][native-lifecycle] removing stale native browser before launch", details);
      pids = await this.terminate(pids, "SIGTERM");
    }
    if (pids?.length) pids = await this.terminate(pids, "SIGKILL");
    if (pids?.length) throw new Error("Native browser profile process did not exit");
    return pids !== undefined;
  }

  /** Signals each, waits, and gives the profile's processes that are left. */
  async terminate(pids: number[], signal: "SIGTERM" | "SIGKILL"): Promise<number[] | undefined> {
    // One may be gone by now, ended with its parent. Only the next listing decides.
    await Promise.allSettled(pids.map((pid) => this.terminateNativePid(pid, signal)));
    const deadline = this.parts.now() + TERMINATION_WAIT_MS;
    while (true) {
      const left = await this.resolveNativeBrowserPids();
      if (!left?.length || this.parts.now() >= deadline) return left;
      await delay(POLL_MS);
    }
  }

  forceKillOnWindows(): void {
    const script = this.powerShellForEach("taskkill.exe /PID $_.ProcessId /T /F");
    this.parts.system.runSync("powershell.exe", script, POWERSHELL_MS);
  }

  private async terminateNativePid(pid: number, signal: NodeJS.Signals): Promise<void> {
    if (this.parts.system.platform !== "win32") return signalNativeProcessGroup(this.parts.system, pid, signal);
    await this.parts.system.run("taskkill", taskkillArguments(pid, { force: signal !== "SIGTERM" }), COMMAND_MS);
  }

  private async listWithPs(): Promise<string[]> {
    const namesProfile = new RegExp(String.raw`(^|\s)"?--user-data-dir="?${escapeRegExp(this.profileDir)}"?(\s|$)`);
    const output = await this.parts.system.run("ps", ["-axo", "pid=,command="], COMMAND_MS);
    return output.split("\n").filter((line) => namesProfile.test(line));
  }

  private async listOnWindows(): Promise<string[]> {
    const output = await this.parts.system.run("powershell.exe", this.powerShellForEach("$_.ProcessId"), POWERSHELL_MS);
    return output.split("\n");
  }

  /** The folder travels as Base64, so nothing in its name can be read as script. */
  private powerShellForEach(action: string): string[] {
    const folder = Buffer.from(this.profileDir, "utf16le").toString("base64");
    const script = [
      `$folder = [Text.Encoding]::Unicode.GetString([Convert]::FromBase64String('${folder}'))`,
      String.raw`$pattern = '--user-data-dir=\x22?' + [regex]::Escape($folder) + '\x22?(\s|$)'`,
      `Get-CimInstance Win32_Process | Where-Object { $_.CommandLine -match $pattern } | ForEach-Object { ${action} }`,
    ];
    return ["-NoProfile", "-NonInteractive", "-Command", script.join("; ")];
  }

  private async removeLock(lockPath: string): Promise<void> {
    try {
      await rm(lockPath, { force: true });
      this.parts.log("log", "[korvane][native-lifecycle] checked stale profile lock", { lockPath });
    } catch (error) {
      this.parts.log("warn", "[korvane][native-lifecycle] failed to remove stale profile lock", { lockPath, error });
    }
  }
}
