import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import {
  type ControlAnswer,
  type ControlGreeting,
  type RemoteControl,
  readMessages,
  writeMessage,
} from "../../control/controlLine.ts";
import { isAlive } from "./processFamily.ts";
import { waitUntil } from "./waitUntil.ts";

interface WaitingCall {
  socket: Socket;
  member: string;
  args: unknown[];
  settle(answer: Omit<ControlAnswer, "id">): void;
}

/** The test's end of the control line. Main processes come and go; calls go to the youngest that lives. */
export class ControlServer {
  readonly #server = createServer((socket) => this.#accept(socket));
  readonly #waiting = new Map<number, WaitingCall>();
  readonly #mains = new Map<Socket, number | undefined>();
  #lastId = 0;

  constructor(
    /** Throws when no main process can come any more. */
    private readonly requireRunning: () => void,
  ) {}

  async listen(path: string): Promise<void> {
    await once(this.#server.listen(path).unref(), "listening");
  }

  /** Waits for a main process, as after a relaunch. */
  async main(): Promise<{ socket: Socket; pid: number }> {
    return waitUntil("a main process that has taken the lock or opened a window", () => {
      const [socket, pid] = [...this.#mains].at(-1) ?? [];
      // One that has just ended may still have its socket.
      if (socket && pid !== undefined && isAlive(pid)) return { socket, pid };
      this.requireRunning();
      return undefined;
    });
  }

  async call<Member extends keyof RemoteControl>(
    member: Member,
    ...args: Parameters<RemoteControl[Member]>
  ): Promise<Awaited<ReturnType<RemoteControl[Member]>>> {
    const { socket } = await this.main();
    const id = ++this.#lastId;
    const { result, error } = await new Promise<Omit<ControlAnswer, "id">>((settle) => {
      writeMessage(socket, { id, member, args });
      this.#waiting.set(id, { socket, member, args, settle });
    });
    this.#waiting.delete(id);
    if (error) throw error;
    return result as never;
  }

  /** What the application has yet to answer: where a test hangs that has run out of time. */
  unanswered(): string[] {
    return [...this.#waiting.values()].map(({ member, args }) => `${member} ${JSON.stringify(args).slice(0, 300)}`);
  }

  close(): void {
    this.#server.close();
    for (const socket of this.#mains.keys()) socket.destroy();
  }

  #accept(socket: Socket): void {
    this.#mains.set(socket, undefined);
    readMessages<ControlAnswer | ControlGreeting>(socket, (message) => {
      if ("pid" in message) this.#mains.set(socket, message.pid);
      else this.#waiting.get(message.id)?.settle(message);
    });
    socket.on("close", () => {
      this.#mains.delete(socket);
      const error = Object.assign(new Error("The application ended before it answered."), { code: APP_ENDED });
      for (const call of this.#waiting.values()) if (call.socket === socket) call.settle({ error });
    });
  }
}

const APP_ENDED = "APP_ENDED";

/** For `catch`, where the step itself may be what ends the application. */
export function allowEnding(error: unknown): undefined {
  if (Object(error).code !== APP_ENDED) throw error;
}
