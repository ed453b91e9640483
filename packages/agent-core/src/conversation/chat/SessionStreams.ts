import type { WindowPort } from "../../ground/context/WindowPort.ts";
import { SessionStream } from "./SessionStream.ts";

/** The application runs for weeks. A reader of a session that lost its backlog loads the snapshot instead. */
const SESSIONS_WITH_BACKLOG = 50;

/** The streams of a served context; they share its epoch. */
export class SessionStreams {
  readonly #streams = new Map<string, SessionStream>();
  /** By their latest run, oldest first. */
  readonly #withBacklog = new Set<SessionStream>();

  constructor(
    private readonly epoch: string,
    private readonly timestamp: () => string,
  ) {}

  of(sessionId: string): SessionStream {
    const stream = this.#streams.get(sessionId) ?? new SessionStream(sessionId, this.epoch, this.timestamp);
    this.#streams.set(sessionId, stream);
    return stream;
  }

  noteRun(sessionId: string, asker: WindowPort | undefined): void {
    const stream = this.of(sessionId);
    stream.asker = asker;
    this.#withBacklog.delete(stream);
    this.#withBacklog.add(stream);
    const [oldest] = this.#withBacklog;
    if (!oldest || this.#withBacklog.size <= SESSIONS_WITH_BACKLOG) return;
    oldest.backlog.clear();
    this.#withBacklog.delete(oldest);
  }

  forgetPort(port: WindowPort): void {
    for (const stream of this.#streams.values()) {
      stream.unsubscribe(port);
      if (stream.asker === port) stream.asker = undefined;
    }
  }

  forgetSession(sessionId: string): void {
    this.#withBacklog.delete(this.of(sessionId));
    this.#streams.delete(sessionId);
  }
}
