import type {
  ChatEventMessage,
  ChatResyncRequiredMessage,
  ChatRunEventBody,
  PagePortMessageOf,
} from "@korvane/protocol";
import { type Checked, checkOutgoing, type WindowPort } from "../../ground/context/WindowPort.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { EventBacklog } from "./EventBacklog.ts";
import { standingOf } from "./standingOf.ts";

/** One session's events: numbers them, keeps the latest, and hands each to every port that follows the session. */
export class SessionStream {
  lastSeq = 0;
  /** The turns that ended in this epoch, each with the number of its last event. */
  readonly endedTurns = new Map<string, number>();
  readonly backlog = new EventBacklog();
  /** Gets the events without having subscribed: it asked for the latest run. */
  asker: WindowPort | undefined;
  /** Set by a played fault: says whether an event is kept from the ports. */
  withholds: ((envelope: ChatEventMessage) => boolean) | undefined;
  readonly #subscribers = new Set<WindowPort>();

  constructor(
    readonly sessionId: string,
    public epoch: string,
    private readonly timestamp: () => string,
  ) {}

  /** `session` is as the event leaves it. */
  publish(session: Session, turn: Turn, event: ChatRunEventBody): void {
    const seq = this.lastSeq + 1;
    const envelope = this.#wrap(session, turn, event, { seq, eventId: `${this.sessionId}:${this.epoch}:${seq}` });
    this.lastSeq = seq;
    this.backlog.add(envelope);
    if (event.type === "TURN_FINALIZED") this.endedTurns.set(event.turnId, seq);
    if (!this.withholds?.(envelope)) this.#deliver(envelope);
  }

  /** For the events about the stream itself, which stand outside its numbering. */
  publishControl(session: Session, turn: Turn, event: ChatRunEventBody): void {
    this.#deliver(this.#wrap(session, turn, event, { seq: this.lastSeq }));
  }

  subscribe(port: WindowPort, { streamEpoch = this.epoch, afterSeq }: PagePortMessageOf<"chat-subscribe">): void {
    const { sessionId, epoch } = this;
    const nextExpectedSeq = (afterSeq ?? this.lastSeq) + 1;
    this.#subscribers.add(port);
    port.post({ type: "chat-subscribe-result", sessionId, subscribed: true, streamEpoch: epoch, nextExpectedSeq });
    if (streamEpoch !== epoch) this.requireResync("server-restarted", [port]);
    else if (afterSeq !== undefined) this.replay(afterSeq, [port]);
  }

  unsubscribe(port: WindowPort): void {
    this.#subscribers.delete(port);
  }

  replay(afterSeq: number, ports = this.#followers()): void {
    const missed = this.backlog.last(this.lastSeq - afterSeq);
    if (!missed) this.requireResync("cursor-expired", ports);
    for (const envelope of missed ?? []) this.#deliver(checkOutgoing(envelope), ports);
  }

  requireResync(reason: ChatResyncRequiredMessage["reason"], ports = this.#followers()): void {
    for (const port of ports) port.post({ type: "chat-resync-required", sessionId: this.sessionId, reason });
  }

  beginEpoch(epoch: string): void {
    this.epoch = epoch;
    this.lastSeq = 0;
    this.backlog.clear();
    this.endedTurns.clear();
  }

  #wrap(session: Session, turn: Turn, event: ChatRunEventBody, place: { seq: number; eventId?: string }) {
    const { sessionId } = this;
    const timestamp = this.timestamp();
    return checkOutgoing<ChatEventMessage>({
      type: "chat-event",
      requestId: turn.requestId,
      sessionId,
      turnId: turn.id,
      logicalTurnId: turn.logicalTurnId,
      mode: turn.mode,
      streamEpoch: this.epoch,
      ...place,
      timestamp,
      sessionStatus: session.status,
      sessionUpdatedAt: timestamp,
      ...standingOf(session),
      event: { ...event, sessionId },
    });
  }

  #followers(): WindowPort[] {
    return this.asker && !this.#subscribers.has(this.asker)
      ? [this.asker, ...this.#subscribers]
      : [...this.#subscribers];
  }

  #deliver(envelope: Checked<ChatEventMessage>, ports = this.#followers()): void {
    for (const port of ports) port.postChecked(envelope);
  }
}
