import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";

const PING_INTERVAL_MS = 5000;

/** Asks a page something trivial every few seconds; a page that hasn't answered by the next time hangs. */
export class HangWatch {
  readonly #timer = setInterval(() => this.#check(), PING_INTERVAL_MS).unref();
  #state: "answered" | "asked" | "hanging" = "answered";

  constructor(
    private readonly page: DevToolsSession,
    private readonly tell: (event: "responsive" | "unresponsive") => void,
    private readonly onAnswer: () => void,
  ) {}

  stop(): void {
    clearInterval(this.#timer);
    this.#state = "answered";
  }

  #check(): void {
    if (this.#state === "answered") void this.#ask();
    // If it was this process that stood still, the answer is waiting in the pipe.
    else setImmediate(() => this.#giveUp());
  }

  async #ask(): Promise<void> {
    this.#state = "asked";
    await this.page.send("Runtime.evaluate", { expression: "1" }).catch(ignoreDevToolsError);
    this.#hear();
  }

  #hear(): void {
    const wasHanging = this.#state === "hanging";
    this.#state = "answered";
    if (wasHanging) this.tell("responsive");
    this.onAnswer();
  }

  #giveUp(): void {
    if (this.#state !== "asked") return;
    this.#state = "hanging";
    this.tell("unresponsive");
  }
}
