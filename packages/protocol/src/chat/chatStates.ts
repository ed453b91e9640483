/*
 * The fixed words for the states, modes and origins of sessions, turns and requests, which the
 * other chat records build on. The functions at the end sort session statuses into ended and
 * active ones, so that callers needn't list the words themselves.
 */
import * as z from "../z.ts";

/**
 * Sessions and turns use different words: a session is "in_progress" while a turn is "running",
 * and only a session can be "pending".
 */
export const ChatSessionStatus = z.enum(["pending", "in_progress", "waiting", "completed", "interrupted", "failed"]);
export type ChatSessionStatus = z.infer<typeof ChatSessionStatus>;
export const ChatTurnStatus = z.enum(["running", "waiting", "completed", "failed", "interrupted"]);
export type ChatTurnStatus = z.infer<typeof ChatTurnStatus>;
/**
 * Wider than ChatSubmitKind, which covers the composer alone: approvals, regenerations and edits
 * are requests too.
 */
export const ChatRequestKind = z.enum([
  "user_message",
  "clarification_response",
  "approval_response",
  "regenerate",
  "edit_resubmit",
]);
export type ChatRequestKind = z.infer<typeof ChatRequestKind>;

/** What the composer's next send would be; "none" when nothing may be sent. */
export const ChatSubmitKind = z.enum(["user_message", "clarification_response", "none"]);
export type ChatSubmitKind = z.infer<typeof ChatSubmitKind>;
export const ChatSessionMode = z.enum(["default", "plugin_install"]);
export type ChatSessionMode = z.infer<typeof ChatSessionMode>;
export const ChatTurnMode = z.enum(["default", "plan"]);
export type ChatTurnMode = z.infer<typeof ChatTurnMode>;
export const AuthorizationPreference = z.enum(["request_approval", "auto_execute"]);
export type AuthorizationPreference = z.infer<typeof AuthorizationPreference>;
export const TitleSource = z.enum(["auto", "manual"]);
export type TitleSource = z.infer<typeof TitleSource>;
export const SessionChannel = z.enum(["telegram", "feishu", "cron", "desktop", "sidebar", "sub_agent"]);
export type SessionChannel = z.infer<typeof SessionChannel>;

export function isTerminalSessionStatus(status: ChatSessionStatus): boolean {
  return status === "completed" || status === "failed" || status === "interrupted";
}

/**
 * Not the opposite of isTerminalSessionStatus: "pending" is false in both.
 */
export function isActiveSessionStatus(status: ChatSessionStatus): boolean {
  return status === "in_progress" || status === "waiting";
}

/** Whether a page that opens the session again restores its live state. */
export const isRestorableSessionStatus = isActiveSessionStatus;
