/*
 * Turns the agent's inbox records into the shape the rows use, renaming the event type by a fixed
 * table. Two predicates then sort the types that ask the person for an answer from the rest, and
 * the messages still to be dealt with from the processed ones.
 */
import type { InboxEventRecord, InboxEventType, InboxStatus } from "@korvane/protocol";

/**
 * `satisfies` makes a missing event type a type error, while `as const` keeps the values literal
 * for the union below.
 */
const TYPES = {
  waiting_for_authorization: "needs_authorization",
  waiting_for_clarification: "needs_intervention",
  failed: "task_failed",
  completed: "task_completed",
  anomaly_alert: "anomaly_alert",
} as const satisfies Record<InboxEventType, string>;

export type InboxItemType = (typeof TYPES)[InboxEventType];

export interface InboxListItem {
  id: string;
  type: InboxItemType;
  status: InboxStatus;
  title: string;
  summary: string;
  sourceSession: string;
  /**
   * Milliseconds since the epoch, parsed from the record's text. A text that can't be parsed gives
   * NaN.
   */
  createdAt: number;
  /** Empty for a message that belongs to no session. */
  sessionId: string;
}

export function toInboxListItem(record: InboxEventRecord): InboxListItem {
  const { id, title, sessionId } = record;
  return {
    id,
    title,
    sessionId,
    type: itemTypeOf(record.eventType),
    status: record.inboxStatus,
    summary: record.description,
    sourceSession: record.sessionTitleSnapshot,
    createdAt: Date.parse(record.createdAt),
  };
}

export const itemTypeOf = (eventType: InboxEventType): InboxItemType => TYPES[eventType];

/** Its task stands still until the person answers. */
export const isIntervention = (type: InboxItemType) => type === "needs_authorization" || type === "needs_intervention";

export const needsAction = ({ status }: InboxListItem) => status !== "processed";
