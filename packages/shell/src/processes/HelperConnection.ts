/*
 * Translates between the text lines that a helper and its main process exchange and messages with
 * ports. A message frame is decoded and emitted, while any other frame goes to the port router,
 * which writes its own lines through the child's `deliver`. The child comes from the `start`
 * function given to the constructor, so one class serves real and played children. The first
 * reported end shuts the connection: later lines, kills and ends then do nothing.
 */
import type { Readable } from "node:stream";
import type { Loss } from "../api/app.ts";
import type { Port } from "../api/port.ts";
import type { HelperEvents, HelperProcess } from "../api/processes.ts";
import { Emitter } from "../Emitter.ts";
import { decode, encode } from "../messaging/codec.ts";
import { readFrame } from "../messaging/frames.ts";
import { PortRouter } from "../messaging/PortRouter.ts";

/** A started child, real or played. */
export interface Child {
  pid: number | undefined;
  stdout: Readable | null;
  stderr: Readable | null;
  deliver(line: string): void;
  /** Ends the child; with `loss`, that is what it must report. */
  stop(loss?: Loss): void;
}

export interface ChildListener {
  receive(line: string): void;
  ended(loss: Loss): void;
}

/** The main process's side of the line to one helper. */
export class HelperConnection extends Emitter<HelperEvents> implements HelperProcess {
  readonly pid: number | undefined;
  readonly stdout: Readable | null;
  readonly stderr: Readable | null;
  readonly #child: Child;
  readonly #ports = new PortRouter((line) => this.#child.deliver(line));
  #hasEnded = false;

  constructor(start: (listener: ChildListener) => Child, onEnd: (loss: Loss) => void) {
    super();
    this.#child = start({
      receive: (line) => this.#receive(line),
      ended: (loss) => {
        if (this.#hasEnded) return;
        // Set before the calls below, so that a `kill` made from within them does nothing. `onEnd`
        // comes before "exit", so the owner has done its bookkeeping when exit listeners run.
        this.#hasEnded = true;
        this.#ports.close();
        onEnd(loss);
        this.emit("exit", loss.exitCode);
      },
    });
    this.pid = this.#child.pid;
    this.stdout = this.#child.stdout;
    this.stderr = this.#child.stderr;
  }

  postMessage(data: unknown, port?: Port): void {
    this.#ports.sendMessage(encode(data), port);
  }

  kill(): void {
    if (!this.#hasEnded) this.#child.stop();
  }

  /** For tests: ends the helper as if it had exited by itself. */
  exitWith(exitCode: number): void {
    // With `forkChild`, the process dies by SIGKILL, but this loss is reported in place of the
    // signal's.
    this.#child.stop(lossOfExit(exitCode));
  }

  #receive(line: string): void {
    if (this.#hasEnded) return;
    const frame = readFrame(line);
    if (frame.kind === "message") this.emit("message", decode(frame.text));
    else this.#ports.route(frame);
  }
}

export function lossOfExit(exitCode: number): Loss {
  return { reason: exitCode === 0 ? "clean-exit" : "crashed", exitCode };
}
