import type { ChatEventMessage, ChatRunEvent } from "@korvane/protocol";

/** Envelopes reach a page unchecked, so the fold counts on no more of one than its number and its event. */
export type EventEnvelope = Pick<ChatEventMessage, "seq" | "event"> & Partial<ChatEventMessage>;

/** The turn under which an event's output shows: a regenerated or continued turn keeps its first id. */
export function presentationTurnOf({ logicalTurnId, turnId }: EventEnvelope): string | null {
  return logicalTurnId ?? turnId ?? null;
}

export function eventTimeOf({ sessionUpdatedAt }: EventEnvelope): string | null {
  return typeof sessionUpdatedAt === "string" ? sessionUpdatedAt : null;
}

/** A waiting doesn't end its run, and TURN_FINALIZED comes after the end. */
export function isRunEnd({ type }: ChatRunEvent): boolean {
  return type === "RUN_FINISHED" || type === "RUN_ERROR" || type === "RUN_CANCELLED";
}
