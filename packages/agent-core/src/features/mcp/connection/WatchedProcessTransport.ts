import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { stripVTControlCharacters } from "node:util";
import { ReadBuffer, STDIO_DEFAULT_MAX_BUFFER_SIZE, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";

const KEPT_ERROR_OUTPUT = 20_000;
const MOST_STRAY_LINES = 10_000;
/**
 * What a program in JavaScript shows of its code around what is wrong: the line with a caret below it, and the places.
 * Node.js cuts the caret off where a packed program's only line is very long.
 */
const CODE_LINES = /(^.*\n)?^([ \t]*\^+|[ \t]{1000,})\n|^\s+at .*\n?/gm;

/**
 * Runs "$@" beside a watcher that ends the whole process group, first by asking, once our end of descriptor 3 closes.
 * That happens when we close it and when this process ends, in whatever way.
 */
const WATCHED_COMMAND =
  '( (trap "" TERM; read _ <&3; kill -TERM 0; /bin/sleep 0.5; kill -KILL 0) >/dev/null 2>&1 </dev/null & ); exec "$@" 3<&-';

export interface ServerCommand {
  command: string;
  args: string[];
  cwd: string;
  env: Record<string, string>;
}

/** MCP over a process's input and output. Unlike the library's, it leaves nothing behind, even when we are killed. */
export class WatchedProcessTransport implements Transport {
  onmessage?: (message: JSONRPCMessage) => void;
  onerror?: (error: Error) => void;
  onclose?: () => void;
  /** Once it is closed: why, which the end of its error output mostly says. */
  lastWords = "";
  #errorOutput = "";
  /** It was given up for a message longer than we read. */
  hasOverflowed = false;
  #child: ChildProcessWithoutNullStreams | undefined;
  #strayLines = 0;
  /** The pieces of a line that hasn't ended. The library would copy and search all of them again for each new one. */
  #unfinished = { pieces: [] as Buffer[], length: 0 };
  readonly #received = new ReadBuffer();

  constructor(private readonly server: ServerCommand) {}

  async start(): Promise<void> {
    const { command, args, cwd, env } = this.server;
    const child = spawn("/bin/sh", ["-c", WATCHED_COMMAND, "sh", command, ...args], {
      cwd,
      env,
      detached: true,
      stdio: ["pipe", "pipe", "pipe", "pipe"],
    });
    this.#child = child;
    child.stderr.setEncoding("utf8").on("data", (text) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-KEPT_ERROR_OUTPUT);
    });
    child.stdout.on("data", (bytes) => this.#receive(bytes));
    // A pipe fails when the process has ended, which is told below.
    for (const pipe of child.stdio) pipe?.on("error", () => {});
    child.on("exit", () => child.stdio[3]?.destroy());
    child.on("close", (code, signal) => {
      // `npx` says nothing when a package can't be installed.
      this.#errorOutput ||= `the command has ended with ${code ?? signal}, and gave no reason`;
      void this.close();
    });
    await once(child, "spawn").catch((error: NodeJS.ErrnoException) => {
      throw error.code === "ENOENT" ? new Error(`there is no folder ${cwd}`) : error;
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.#child) throw new Error("the process has ended");
    this.#child.stdin.write(serializeMessage(message));
  }

  async close(): Promise<void> {
    const child = this.#child;
    if (!child) return;
    this.#child = undefined;
    this.lastWords ||= stripVTControlCharacters(this.#errorOutput).replace(CODE_LINES, "").trim();
    for (const pipe of child.stdio) pipe?.destroy();
    this.onclose?.();
  }

  #receive(bytes: Buffer): void {
    const { pieces } = this.#unfinished;
    pieces.push(bytes);
    this.#unfinished.length += bytes.length;
    if (!bytes.includes("\n") && this.#unfinished.length <= STDIO_DEFAULT_MAX_BUFFER_SIZE) return;
    this.#unfinished = { pieces: [], length: 0 };
    try {
      this.#received.append(Buffer.concat(pieces));
    } catch {
      this.hasOverflowed = true;
      this.#giveUp("the server sent a message that is too long");
    }
    while (this.#child) {
      try {
        const message = this.#received.readMessage();
        if (!message) return;
        this.onmessage?.(message);
        this.#strayLines = 0;
      } catch {
        // Many servers print a greeting or their log between the messages. A flood of it would stall the agent.
        if (++this.#strayLines > MOST_STRAY_LINES) this.#giveUp("what the command prints is no MCP");
      }
    }
  }

  #giveUp(reason: string): void {
    this.lastWords = reason;
    void this.close();
  }
}
