import type { ChildProcess, SpawnOptions } from "node:child_process";
import { createSocket } from "node:dgram";
import { errorName } from "#shared/errorName.ts";
import { WATCHDOG_MODE_SWITCH, type WatchdogAssignment, watchdogVariables } from "../../../companion/watchdogLaunch.ts";
import { LOOPBACK_ADDRESS, parseReadyLine, type WatchdogDatagram } from "../../../companion/watchdogMessages.ts";

const READY_TIMEOUT_MS = 5000;
const KEPT_OUTPUT_LENGTH = 2048;
const RECORDED_OUTPUT_LENGTH = 512;

export interface WatchdogProcessOptions {
  spawnProcess(executable: string, args: string[], options: SpawnOptions): ChildProcess;
  executable: string;
  inheritedEnv: NodeJS.ProcessEnv;
  assignment: WatchdogAssignment;
  onReady(): void;
  /** It is being terminated; `onGone` follows. */
  onReadyTimeout(details: { pid: number | null; stdoutTail: string }): void;
  /** Once, unless `terminate` came first. */
  onGone(loss: WatchdogLoss): void;
}

export type WatchdogLoss =
  | { type: "watchdog-start-failed"; errorName: string }
  | {
      type: "watchdog-start-failed" | "watchdog-exited";
      pid: number | null;
      exitCode: number | null;
      stdoutTail: string;
    };

/** One launch of the detached watchdog, with its own token, socket and port. */
export class WatchdogProcess {
  private readonly child: ChildProcess;
  private readonly readyTimer: NodeJS.Timeout;
  // Without a name look-up a datagram leaves within `send`, so the last stage is known even if the next line hangs.
  private readonly socket = createSocket({ type: "udp4", lookup: (_, __, found) => found(null, LOOPBACK_ADDRESS, 4) });
  private port: number | undefined;
  private output = "";
  private unfinishedLine = "";
  private retired = false;

  constructor(private readonly options: WatchdogProcessOptions) {
    const { spawnProcess, executable, inheritedEnv, assignment } = options;
    // A failed send tells its own callback.
    this.socket.on("error", () => {}).unref();
    try {
      this.child = spawnProcess(executable, [assignment.appPath, WATCHDOG_MODE_SWITCH], {
        detached: true,
        windowsHide: true,
        stdio: ["ignore", "pipe", "ignore"],
        env: { ...inheritedEnv, ...watchdogVariables(assignment) },
      });
    } catch (error) {
      this.socket.close();
      throw error;
    }
    this.readyTimer = setTimeout(() => this.giveUpWaiting(), READY_TIMEOUT_MS).unref();
    this.child.stdout?.setEncoding("utf8").on("data", (chunk: string) => this.readOutput(chunk));
    this.child.on("error", (error) => this.lose({ type: "watchdog-start-failed", errorName: errorName(error) }));
    this.child.on("exit", (exitCode) => {
      const type = this.isReady ? "watchdog-exited" : "watchdog-start-failed";
      this.lose({ type, pid: this.child.pid ?? null, exitCode, stdoutTail: this.stdoutTail });
    });
    this.child.unref();
  }

  get isReady(): boolean {
    return this.port !== undefined;
  }

  /** Resolves when the system has taken the datagram. Only for a watchdog that is ready. */
  send(datagram: WatchdogDatagram): Promise<void> {
    const text = JSON.stringify({ token: this.options.assignment.token, ...datagram });
    return new Promise((resolve, reject) => {
      this.socket.send(text, this.port, LOOPBACK_ADDRESS, (error) => (error ? reject(error) : resolve()));
    });
  }

  terminate(): void {
    this.retire();
    this.child.kill("SIGKILL");
  }

  private get stdoutTail(): string {
    return this.output.slice(-RECORDED_OUTPUT_LENGTH);
  }

  private readOutput(chunk: string): void {
    if (this.isReady || this.retired) return;
    this.output = (this.output + chunk).slice(-KEPT_OUTPUT_LENGTH);
    const lines = (this.unfinishedLine + chunk).split("\n");
    this.unfinishedLine = lines.pop()?.slice(-KEPT_OUTPUT_LENGTH) ?? "";
    this.port = lines.map(parseReadyLine).find((port) => port !== undefined);
    if (!this.isReady) return;
    clearTimeout(this.readyTimer);
    this.child.stdout?.destroy();
    this.options.onReady();
  }

  /** Judged after waiting output was read: it may be this process that was too busy to read the line. */
  private giveUpWaiting(): void {
    setImmediate(() => {
      if (this.isReady || this.retired) return;
      this.options.onReadyTimeout({ pid: this.child.pid ?? null, stdoutTail: this.stdoutTail });
      this.child.kill("SIGKILL");
    });
  }

  private lose(loss: WatchdogLoss): void {
    if (this.retired) return;
    this.retire();
    this.options.onGone(loss);
  }

  private retire(): void {
    if (this.retired) return;
    this.retired = true;
    clearTimeout(this.readyTimer);
    this.child.stdout?.destroy();
    this.socket.close();
  }
}
