import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import type { Socket } from "node:net";
import { MessagePipe } from "@korvane/shell";
import type { CdpSocket } from "./CdpConnection.ts";
import { CdpError } from "./CdpError.ts";

/** The standard streams are discarded. A browser that is told to use a pipe reads from 3 and writes to 4. */
export const CDP_PIPE_STDIO = ["ignore", "ignore", "ignore", "pipe", "pipe"] as const;

/**
 * The line to a browser that we started, which nobody else can reach. It doesn't keep our process alive. It can't be
 * opened again: the browser quits when it closes, also when our process dies.
 */
export class CdpPipe extends EventEmitter implements CdpSocket {
  private readonly streams: Socket[];
  private readonly messages: MessagePipe;

  constructor({ stdio }: ChildProcess) {
    super();
    const [output, input] = [stdio[3] as Socket, stdio[4] as Socket];
    this.streams = [output, input];
    this.messages = new MessagePipe(input, output, (text) => this.emit("message", text));
    for (const stream of this.streams) stream.unref();
    // Not with the output, which can close while the browser's last words are still to be read.
    input.once("close", () => this.close());
  }

  send(text: string): void {
    if (!this.messages.write(text))
      throw new CdpError("CDP_MESSAGE_TOO_LONG", "The command is too long for the browser");
  }

  close(): void {
    for (const stream of this.streams) stream.destroy();
    this.emit("close");
  }
}
