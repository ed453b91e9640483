import type { EventEmitter } from "node:events";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { CdpError } from "./CdpError.ts";
import { type CdpFields, fieldsOf } from "./cdpFields.ts";
import { HeldPages } from "./HeldPages.ts";
import { PendingCommands } from "./PendingCommands.ts";

type CdpEvent = [params: CdpFields, sessionInfo: { sessionId?: string }];

/** An open line to a browser. It emits "message", with a text, and "close", perhaps more than once. */
export interface CdpSocket extends EventEmitter {
  /** A failed write closes the line. */
  send(text: string): void;
  close(): void;
}

/** All that is needed by code that only asks. */
export type CdpSender = Pick<CdpConnection, "send">;

const DEFAULT_TIMEOUT_MS = 5000;

/**
 * The one line to a running browser. Pages, frames and workers are reached through it by their session ids.
 * Our own windows have another client (`DevToolsPipe`), which trusts their pages. Those here may lie or never answer.
 */
export class CdpConnection {
  readonly heldPages = new HeldPages();
  private nextCommandId = 1;
  private closed = false;
  private readonly pending = new PendingCommands();
  private readonly eventListeners = new Map<string, ListenerSet<CdpEvent>>();
  private readonly closeListeners: ListenerSet;

  /** A listener that throws stops neither the other listeners nor the connection. */
  constructor(
    private readonly socket: CdpSocket,
    private readonly onListenerError?: (error: unknown) => void,
  ) {
    this.closeListeners = new ListenerSet(onListenerError);
    socket.on("message", (data: Buffer | string) => this.receive(data.toString()));
    socket.on("close", () => this.markClosed());
  }

  isClosed(): boolean {
    return this.closed;
  }

  send(
    method: string,
    params: CdpFields = {},
    sessionId?: string,
    { timeoutMs = DEFAULT_TIMEOUT_MS }: { timeoutMs?: number } = {},
  ): Promise<CdpFields> {
    if (this.closed) return Promise.reject(connectionClosed());
    const id = this.nextCommandId++;
    return new Promise((resolve, reject) => {
      this.pending.add(id, { method, sessionId, resolve, reject }, timeoutMs);
      try {
        this.socket.send(JSON.stringify({ id, method, params, sessionId }));
      } catch (error) {
        this.pending.take(id)?.reject(error);
      }
    });
  }

  /** Listeners run while the message is handled, so they see events in the browser's order. */
  onEvent(method: string, listener: (...event: CdpEvent) => void): () => void {
    const listeners = this.eventListeners.get(method) ?? new ListenerSet<CdpEvent>(this.onListenerError);
    this.eventListeners.set(method, listeners);
    const remove = listeners.add(listener);
    return () => {
      remove();
      if (this.eventListeners.get(method)?.size === 0) this.eventListeners.delete(method);
    };
  }

  /** Runs once, also when the connection has closed already. */
  onClose(listener: () => void): () => void {
    if (!this.closed) return this.closeListeners.add(listener);
    Promise.resolve()
      .then(listener)
      .catch((error) => this.onListenerError?.(error));
    return () => {};
  }

  close(): void {
    this.markClosed();
    this.socket.close();
  }

  private receive(text: string): void {
    const message = parseMessage(text);
    if (typeof message.id === "number") this.settle(message.id, message);
    else if (typeof message.method === "string") this.dispatch(message.method, message);
  }

  private settle(id: number, { result, error }: CdpFields): void {
    const command = this.pending.take(id);
    if (error) command?.reject(refusalOf(fieldsOf(error)));
    else command?.resolve(fieldsOf(result));
  }

  private dispatch(method: string, message: CdpFields): void {
    const params = fieldsOf(message.params);
    const { sessionId } = message;
    if (method === "Target.detachedFromTarget") this.pending.rejectSession(String(params.sessionId), "detached");
    if (method === "Inspector.targetCrashed") this.pending.rejectSession(String(sessionId), "crashed");
    this.eventListeners.get(method)?.emit(params, typeof sessionId === "string" ? { sessionId } : {});
  }

  private markClosed(): void {
    if (this.closed) return;
    this.closed = true;
    this.pending.rejectAll(connectionClosed());
    this.closeListeners.emit();
    this.closeListeners.clear();
  }
}

function parseMessage(text: string): CdpFields {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}

function refusalOf({ code, message }: CdpFields): CdpError {
  const text = typeof message === "string" && message ? message : "CDP command failed";
  return new CdpError(typeof code === "number" ? code : undefined, text);
}

function connectionClosed(): CdpError {
  return new CdpError("CDP_CONNECTION_CLOSED", "CDP connection closed");
}
