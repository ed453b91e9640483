import { type ChildProcess, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { attempt } from "es-toolkit";
import type { StartState } from "#shared/update/updateRecords.ts";
import type { InstalledVersion, ReleaseFolder } from "./ReleaseFolder.ts";

/** Names the version that has just failed to the one that runs in its stead. */
export const FAILED_VERSION_VARIABLE = "KORVANE_FAILED_VERSION";

/** Nobody would wait for longer. */
const START_LIMIT_MS = 120_000;
/** Longer than the application's own shutdown may take. */
const QUIT_LIMIT_MS = 15_000;
const ASKED_TO_END: NodeJS.Signals[] = ["SIGTERM", "SIGINT", "SIGHUP"];

interface Outcome {
  hasFailed: boolean;
  /** Quit before there was anything to use. */
  wasUseless?: boolean;
  status: number;
  /** The command that it wants to be followed by. */
  next?: string[];
}

/**
 * Runs the version that an update has brought. This is the code of the version before: until the new one has proved
 * itself, a start that ends without being asked to, or that isn't usable in time, has failed, and this one takes its
 * place. So it does at the next start when somebody has twice quit before there was anything to use. The new version
 * tells how far it is, in the words of `StartState`, on the shell's line to its launcher. What they mean can never change,
 * since each end of that line is of another version.
 */
export class VersionTrial {
  private child: ChildProcess | undefined;
  /** The session ends, or somebody has pressed Ctrl+C. */
  private isLeaving = false;

  constructor(
    private readonly folder: ReleaseFolder,
    private readonly startLimitMs = START_LIMIT_MS,
  ) {}

  /** Gives the exit status. */
  async run(args: string[]): Promise<number> {
    for (const signal of ASKED_TO_END) {
      process.on(signal, () => {
        this.isLeaving = true;
        this.child?.kill("SIGTERM");
      });
    }
    const { folder } = this;
    const release = await claimTrial(folder.launcher);
    const hasGivenUp = release && folder.failedVersion === folder.current.version;
    const { hasFailed, wasUseless, status, next }: Outcome = hasGivenUp
      ? { hasFailed: true, status: 0 }
      : await this.watch(args, release ? this.startLimitMs : undefined);
    release?.();
    if (next) return this.follow(next);
    if (release && wasUseless && !this.isLeaving) attempt(() => folder.noteUselessStart());
    // A second launch only hands its arguments to the first. However it ends, that says nothing about the version.
    if (!release || !hasFailed || this.isLeaving) return status;

    const env = { [FAILED_VERSION_VARIABLE]: folder.current.version };
    try {
      folder.goBack();
    } catch {
      // The folder is somebody else's. This user gets a version that works all the same.
    }
    return this.start(folder.running, args, env);
  }

  private async start({ program, app }: InstalledVersion, args: string[], env = {}): Promise<number> {
    this.child = spawn(program, [app, ...args], { env: { ...process.env, ...env }, stdio: "inherit" });
    const [code] = await once(this.child, "close");
    return code ?? 1;
  }

  private async watch(args: string[], startLimitMs: number | undefined): Promise<Outcome> {
    const { program, app } = this.folder.current;
    const env = { ...process.env, SHELL_LAUNCHER: String(process.pid), [FAILED_VERSION_VARIABLE]: undefined };
    const child = spawn(program, [app, ...args], { env, stdio: ["inherit", "inherit", "inherit", "pipe"] });
    this.child = child;
    let state = "starting" as StartState;
    let isLate = false;
    let wasAskedToEnd = false;
    let next: string[] | undefined;

    const giveUp = () => {
      isLate = true;
      child.kill("SIGTERM");
      setTimeout(() => child.kill("SIGKILL"), QUIT_LIMIT_MS).unref();
    };
    const startClock = () => (startLimitMs ? setTimeout(giveUp, startLimitMs) : undefined);
    let clock = startClock();
    createInterface({ input: child.stdio[3] as Readable }).on("line", (line) => {
      const told = JSON.parse(line);
      if (Array.isArray(told)) next = told;
      else if (told === "left") wasAskedToEnd = true;
      else if (told !== state && state !== "served") {
        state = told;
        clearTimeout(clock);
        if (state === "starting") clock = startClock();
      }
    });
    // Unlike "exit", this comes after the last line.
    const [code, signal] = await once(child, "close").catch(() => [1, null]);
    clearTimeout(clock);
    wasAskedToEnd ||= ASKED_TO_END.includes(signal);
    const hasFailed = state !== "served" && (isLate || !wasAskedToEnd);
    const wasUseless = state === "starting" && !hasFailed;
    return { hasFailed, wasUseless, status: code ?? 1, next: isLate ? undefined : next };
  }

  /** By the launcher, which finds out anew whom to watch. */
  private follow([program = "", ...args]: string[]): number {
    const { launcher } = this.folder;
    spawn(launcher, program === launcher ? args : args.slice(1), { detached: true, stdio: "ignore" }).unref();
    return 0;
  }
}

/**
 * Gives the way to end the claim, or nothing when another process has it: a launch that watches over this release, or the
 * version before, which is still quitting for the update. It ends with its process, too.
 */
export async function claimTrial(launcher: string): Promise<(() => void) | undefined> {
  const name = createHash("sha256").update(launcher).digest("hex");
  const server = createServer().unref();
  try {
    await once(server.listen(`\0korvane-${name}`), "listening");
    return () => server.close();
  } catch {
    return undefined;
  }
}
