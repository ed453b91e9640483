import { CdpError } from "./CdpError.ts";
import type { CdpFields } from "./cdpFields.ts";

export interface PendingCommand {
  method: string;
  sessionId: string | undefined;
  resolve(result: CdpFields): void;
  reject(error: unknown): void;
}

/** The commands that wait for their answer, found by id without a search. */
export class PendingCommands {
  private readonly byId = new Map<number, { command: PendingCommand; timer: NodeJS.Timeout }>();

  add(id: number, command: PendingCommand, timeoutMs: number): void {
    const timer = setTimeout(() => {
      this.take(id)?.reject(new CdpError("CDP_COMMAND_TIMEOUT", `CDP command timed out: ${command.method}`));
    }, timeoutMs);
    this.byId.set(id, { command, timer });
  }

  /** Whoever takes a command settles it. Nothing when it no longer waits. */
  take(id: number): PendingCommand | undefined {
    const entry = this.byId.get(id);
    if (!entry) return undefined;
    const { command, timer } = entry;
    clearTimeout(timer);
    this.byId.delete(id);
    return command;
  }

  /** The browser never answers what a session was working on when it ended or its page crashed. */
  rejectSession(sessionId: string, reason: "detached" | "crashed"): void {
    for (const [id, { command }] of this.byId) {
      if (command.sessionId !== sessionId) continue;
      const message = `CDP target closed (${reason}) before it answered: ${command.method}`;
      this.take(id)?.reject(new CdpError("CDP_TARGET_CLOSED", message));
    }
  }

  rejectAll(error: Error): void {
    for (const id of this.byId.keys()) this.take(id)?.reject(error);
  }
}
