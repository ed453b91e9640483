import type { ChatRunEvent, ChatRunEventOf } from "../chat/runEvents.ts";
import type { ChatEventMessage } from "./ChatEventMessage.ts";

export type StreamControlEvent = ChatRunEventOf<"STREAM_DISCONNECTED" | "STREAM_RESUMED" | "STREAM_FAILED">;

export interface StreamCursor {
  streamEpoch: string;
  atSeq: number;
}

export function isStreamControlEvent(event: ChatRunEvent): event is StreamControlEvent {
  return event.type === "STREAM_DISCONNECTED" || event.type === "STREAM_RESUMED" || event.type === "STREAM_FAILED";
}

/** What tells a reader that it has seen an envelope before; null when nothing can. */
export function durableEventKey({ event, eventId, sessionId, streamEpoch, seq }: ChatEventMessage): string | null {
  if (isStreamControlEvent(event)) return null;
  if (eventId) return eventId;
  // Pages fold envelopes as they arrive, unchecked, so `seq` may be missing after all.
  return streamEpoch && typeof seq === "number" ? `${sessionId}:${streamEpoch}:${seq}` : null;
}

/** Numbers of different epochs can't be compared, so there the snapshot wins. */
export function isSnapshotCursorNewer(
  snapshot: StreamCursor | null | undefined,
  live: StreamCursor | null | undefined,
): boolean {
  return !snapshot || !live || snapshot.streamEpoch !== live.streamEpoch || snapshot.atSeq > live.atSeq;
}
