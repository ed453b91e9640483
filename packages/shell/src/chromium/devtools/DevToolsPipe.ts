import type { Readable, Writable } from "node:stream";
import { Emitter } from "../../Emitter.ts";
import { MessagePipe } from "./MessagePipe.ts";
import type { DevToolsEvents, ResultOf, TargetInfo } from "./protocol.ts";

const BROWSER_SESSION = "";
const HIGHEST_ID = 2 ** 31 - 1;

interface Incoming {
  id?: number;
  sessionId?: string;
  method: keyof DevToolsEvents;
  params: { sessionId: string };
  result?: unknown;
  error?: { message: string };
}

class DevToolsError extends Error {
  override readonly name = "DevToolsError";

  constructor(
    readonly code: "DEVTOOLS_REFUSED" | "DEVTOOLS_DETACHED" | "DEVTOOLS_MESSAGE_TOO_LONG",
    message: string,
  ) {
    super(message);
  }
}

/** For `catch`: a window or the browser can go at any moment, and its loss is told by an event of its own. */
export function ignoreDevToolsError(error: unknown): undefined {
  if (!(error instanceof DevToolsError)) throw error;
}

/** The line to the browser itself or to one of its targets. */
export class DevToolsSession extends Emitter<DevToolsEvents> {
  readonly #waiting = new Map<number, { method: string; resolve(result: never): void; reject(error: Error): void }>();
  #lastId = 0;
  #detached = false;

  constructor(
    private readonly id: string,
    private readonly messages: MessagePipe,
  ) {
    super();
    // A crashed page answers nothing until it is loaded again; a trace is the browser's work, and goes on.
    this.on("Inspector.targetCrashed", () => this.#abandonCalls((method) => !method.startsWith("Tracing.")));
  }

  get isDetached(): boolean {
    return this.#detached;
  }

  send<Method extends string>(method: Method, params: object = {}): Promise<ResultOf<Method>> {
    return new Promise((resolve, reject) => {
      if (this.#detached) throw detachedError(method);
      this.#waiting.set(this.#write(method, params), { method, resolve, reject });
    });
  }

  /** Sends a command whose outcome changes nothing for the caller. */
  post(method: string, params: object = {}): void {
    if (!this.#detached) this.#write(method, params);
  }

  receive({ id, method, params, result, error }: Incoming): void {
    if (id === undefined) {
      this.emit(method, params as never);
      return;
    }
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) call?.reject(new DevToolsError("DEVTOOLS_REFUSED", `${call.method}: ${error.message}`));
    else call?.resolve(result as never);
  }

  detach(): void {
    if (this.#detached) return;
    this.#detached = true;
    this.#abandonCalls(() => true);
    this.emit("detached");
  }

  #abandonCalls(isLost: (method: string) => boolean): void {
    for (const [id, { method, reject }] of this.#waiting) {
      if (!isLost(method)) continue;
      this.#waiting.delete(id);
      reject(detachedError(method));
    }
  }

  /** Gives the command's id. Chromium drops a command whose id is still under way, so posted ones get their own too. */
  #write(method: string, params: object): number {
    const id = (this.#lastId % HIGHEST_ID) + 1;
    this.#lastId = id;
    const isSent = this.messages.write(JSON.stringify({ id, method, params, sessionId: this.id || undefined }));
    if (isSent) return id;
    throw new DevToolsError("DEVTOOLS_MESSAGE_TOO_LONG", `${method}: the message is too long for the browser`);
  }
}

/**
 * The DevTools protocol over a pair of pipes, for our own windows. The stores' browsers have another client, since their
 * pages may lie or never answer.
 */
export class DevToolsPipe {
  readonly browser: DevToolsSession;
  readonly #sessions = new Map<string, DevToolsSession>();
  readonly #messages: MessagePipe;

  constructor(input: Readable, output: Writable) {
    this.#messages = new MessagePipe(input, output, (text) => this.#dispatch(JSON.parse(text)));
    this.browser = this.session(BROWSER_SESSION);
    this.browser.on("Target.detachedFromTarget", ({ sessionId }) => this.#end(sessionId));
  }

  /** The session that `Target.attachedToTarget` has just named. */
  session(id: string): DevToolsSession {
    const session = new DevToolsSession(id, this.#messages);
    this.#sessions.set(id, session);
    return session;
  }

  /** Tells of the frames and workers that attach through a page or a frame. They end with it at the latest. */
  onChildAttached(parent: DevToolsSession, listener: (child: DevToolsSession, target: TargetInfo) => void): void {
    const childIds = new Set<string>();
    const end = (id: string) => childIds.delete(id) && this.#end(id);
    parent.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      childIds.add(sessionId);
      listener(this.session(sessionId), targetInfo);
    });
    parent.on("Target.detachedFromTarget", ({ sessionId }) => end(sessionId));
    parent.on("detached", () => childIds.forEach(end));
  }

  /** The browser has ended. */
  close(): void {
    const sessions = [...this.#sessions.values()];
    this.#sessions.clear();
    for (const session of sessions) session.detach();
  }

  #end(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    session?.detach();
  }

  #dispatch(message: Incoming): void {
    try {
      this.#sessions.get(message.sessionId ?? BROWSER_SESSION)?.receive(message);
    } catch (error) {
      // A listener's bug goes to the top of the process, but must not tear up the messages behind it.
      queueMicrotask(() => {
        throw error;
      });
    }
  }
}

function detachedError(method: string): DevToolsError {
  return new DevToolsError("DEVTOOLS_DETACHED", `${method}: the page or the browser has gone`);
}
