/*
 * Wraps the agent's inbox actions as plain functions, all of which go through `callAgentControl`.
 * Reads and deferring check the answer against the protocol's schema and return it, while the
 * other changes accept any answer and resolve to nothing.
 */
import { type ControlActionOf, type ControlParams, controlOperations, z } from "@korvane/protocol";
import { callAgentControl } from "../operations/callAgentControl.ts";

const { list, getUnreadCount, defer } = controlOperations.inbox;

export function listInbox(params: ControlParams<"inbox", "list"> = {}) {
  // The caller's params come last and win: { scope: "unread", pageSize: 1 } still asks for page 1.
  // A key given as undefined would replace its default too.
  const wanted = { scope: "all", page: 1, pageSize: 50, ...params } as const;
  return callAgentControl({ resource: "inbox", action: "list", params: wanted }, list.answer, "InboxPage");
}

export function getInboxUnreadCount() {
  const request = { resource: "inbox", action: "getUnreadCount", params: {} } as const;
  return callAgentControl(request, getUnreadCount.answer, "InboxUnreadCount");
}

export function deferInboxMessages(ids: string[]) {
  return callAgentControl({ resource: "inbox", action: "defer", params: { ids } }, defer.answer, "InboxBulkResult");
}

export const clearInboxUnread = () => changeInbox("clearUnread", {});
export const ignoreInboxMessages = (ids: string[]) => changeInbox("ignore", { ids });
/** The session's messages count as seen. */
export const openInboxSession = (sessionId: string) => changeInbox("openBySession", { sessionId });

/**
 * The type parameter ties `params` to the action, so a mismatched pair doesn't compile.
 */
async function changeInbox<Action extends ControlActionOf<"inbox">>(
  action: Action,
  params: ControlParams<"inbox", Action>,
) {
  await callAgentControl({ resource: "inbox", action, params }, z.unknown(), "InboxBulkResult");
}
