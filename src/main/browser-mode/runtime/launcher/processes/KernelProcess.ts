import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { errorName } from "#shared/errorName.ts";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { CDP_PIPE_STDIO, CdpPipe } from "../../devtools/connection/CdpPipe.ts";
import type { KernelEnvironment } from "../../kernel/kernelEnvironment.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";

/** Ends the processes assigned to it when it is closed, or when our own process ends in whatever way. */
export interface CrashGuard {
  assign(pid: number): void;
  close(): void;
}

export interface KernelCommand {
  binaryPath: string;
  args: string[];
  env: KernelEnvironment;
  createCrashGuard?(): CrashGuard;
  log: RuntimeLog;
}

/** The main process of a browser that we started. It doesn't keep the application alive. */
export class KernelProcess {
  /** Aborts when the process has ended. */
  readonly gone: AbortSignal;
  readonly devTools: CdpPipe;
  private crashGuard: CrashGuard | undefined;

  /** Nothing when the system couldn't start the program. */
  static spawn(command: KernelCommand): KernelProcess | undefined {
    const { binaryPath, args, env, log } = command;
    const child = spawn(binaryPath, args, { detached: true, stdio: [...CDP_PIPE_STDIO], env });
    child.on("error", (error) => {
      const details = { processPid: child.pid, errorName: errorName(error) };
      log("error", "[browser-lifecycle] native process emitted an error", details);
    });
    child.unref();
    return child.pid ? new KernelProcess(child.pid, child, guardProcess(child.pid, command)) : undefined;
  }

  private constructor(
    readonly pid: number,
    private readonly child: ChildProcess,
    crashGuard: CrashGuard | undefined,
  ) {
    const life = new AbortController();
    child.once("exit", () => life.abort(new Error("the browser has exited")));
    this.gone = life.signal;
    this.devTools = new CdpPipe(child);
    this.crashGuard = crashGuard;
  }

  exitStatus() {
    return { exitCode: this.child.exitCode, signal: this.child.signalCode };
  }

  /** Whether the process has ended within that time. */
  async waitForExit(timeoutMs: number): Promise<boolean> {
    if (!this.gone.aborted) await raceWithTimeout(() => once(this.gone, "abort"), timeoutMs);
    return this.gone.aborted;
  }

  closeCrashGuard(): void {
    this.crashGuard?.close();
    this.crashGuard = undefined;
  }
}

/** A browser runs without a guard rather than not at all. */
function guardProcess(pid: number, { createCrashGuard, log }: KernelCommand): CrashGuard | undefined {
  let guard: CrashGuard | undefined;
  try {
    guard = createCrashGuard?.();
    guard?.assign(pid);
    return guard;
  } catch (error) {
    guard?.close();
    log("warn", `[browser-mode] failed to ${guard ? "assign" : "create"} native browser crash guard`, { pid, error });
    return undefined;
  }
}
