import type { Readable, Writable } from "node:stream";

/** Chromium stops listening for good when a message is longer. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;

/** The two pipes through which a browser started with `--remote-debugging-pipe` is steered: texts, each ended by a NUL. */
export class MessagePipe {
  #unfinished: Buffer[] = [];

  constructor(
    input: Readable,
    private readonly output: Writable,
    private readonly onMessage: (text: string) => void,
  ) {
    input.on("data", (chunk: Buffer) => this.#read(chunk));
    // A broken pipe means that the browser has ended, which its process reports.
    for (const stream of [input, output]) stream.on("error", () => {});
  }

  /** False when the message is too long for the browser, and stays unsent. */
  write(text: string): boolean {
    const bytes = Buffer.from(`${text}\0`);
    if (bytes.length >= MAX_MESSAGE_BYTES) return false;
    this.output.write(bytes);
    return true;
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text =
        this.#unfinished.length === 0
          ? chunk.toString("utf8", start, end)
          : Buffer.concat([...this.#unfinished.splice(0), chunk.subarray(start, end)]).toString();
      start = end + 1;
      this.onMessage(text);
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start));
  }
}
