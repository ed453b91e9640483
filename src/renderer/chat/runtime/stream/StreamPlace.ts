import { type ChatEventMessage, type ChatRunEventOf, durableEventKey } from "@korvane/protocol";

/** How far a client has been fed. It outlives subscriptions, so that what they replay reaches the client once. */
export class StreamPlace {
  private readonly deliveredKeys = new Set<string>();
  private cursor: { streamEpoch: string; nextSeq: number } | undefined;

  /**
   * Without a cursor, as in a new chat, the first envelope sets one. Of the `earlier` envelopes, those of another
   * epoch are what the last resync was about: they would ask for the next, for ever.
   */
  constructor(cursor: { streamEpoch: string; afterSeq: number } | undefined, earlier: readonly ChatEventMessage[]) {
    if (!cursor) return;
    this.cursor = { streamEpoch: cursor.streamEpoch, nextSeq: cursor.afterSeq + 1 };
    for (const envelope of earlier) {
      if (envelope.streamEpoch && envelope.streamEpoch !== cursor.streamEpoch) this.noteDelivered(envelope);
    }
  }

  /** "lost": some are missing before it, or it is of another epoch. */
  standingOf(envelope: ChatEventMessage): "next" | "old" | "lost" {
    const { streamEpoch, seq } = envelope;
    const key = durableEventKey(envelope);
    if (key !== null && this.deliveredKeys.has(key)) return "old";
    if (typeof streamEpoch !== "string" || typeof seq !== "number" || !this.cursor) return "next";
    if (streamEpoch !== this.cursor.streamEpoch || seq > this.cursor.nextSeq) return "lost";
    return seq < this.cursor.nextSeq ? "old" : "next";
  }

  /** The client has taken this envelope, which was the next. */
  moveOn(envelope: ChatEventMessage): void {
    const { streamEpoch, seq } = envelope;
    if (typeof streamEpoch === "string" && typeof seq === "number") this.cursor = { streamEpoch, nextSeq: seq + 1 };
    this.noteDelivered(envelope);
  }

  resume({ streamEpoch, baselineSeq }: ChatRunEventOf<"STREAM_RESUMED">): void {
    if (!this.cursor) return;
    const reached = streamEpoch === this.cursor.streamEpoch ? this.cursor.nextSeq : 0;
    this.cursor = { streamEpoch, nextSeq: Math.max(reached, baselineSeq + 1) };
  }

  private noteDelivered(envelope: ChatEventMessage): void {
    const key = durableEventKey(envelope);
    if (key !== null) this.deliveredKeys.add(key);
  }
}
