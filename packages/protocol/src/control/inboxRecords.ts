/*
 * Gives the inbox its vocabulary and record shapes, which the inbox actions use for params and
 * answers. Each schema shares its name with the type inferred from it, so one import serves both
 * for checking at run time and for typing, and a changed schema changes the type with it.
 */
import { dateTime, openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const InboxScope = z.enum(["needs_attention", "unread", "all"]);
export type InboxScope = z.infer<typeof InboxScope>;
export const InboxEventType = z.enum([
  "waiting_for_authorization",
  "waiting_for_clarification",
  "failed",
  "completed",
  "anomaly_alert",
]);
export type InboxEventType = z.infer<typeof InboxEventType>;
export const InboxStatus = z.enum(["unread", "pending", "processed"]);
export type InboxStatus = z.infer<typeof InboxStatus>;

export const InboxEventRecord = openRecord({
  id: z.string(),
  sessionId: z.string(),
  title: z.string(),
  description: z.string(),
  /** The session's title when the message was raised. */
  sessionTitleSnapshot: z.string(),
  eventType: InboxEventType,
  inboxStatus: InboxStatus,
  createdAt: dateTime,
  updatedAt: dateTime,
});
export type InboxEventRecord = z.infer<typeof InboxEventRecord>;

/**
 * `missing` alone may be absent; the other counts must be sent even when 0.
 */
export const InboxBulkResult = openRecord({
  matched: z.number(),
  changed: z.number(),
  unchanged: z.number(),
  missing: z.number().optional(),
});
export type InboxBulkResult = z.infer<typeof InboxBulkResult>;
