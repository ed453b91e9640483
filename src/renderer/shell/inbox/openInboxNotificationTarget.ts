/*
 * Leads a clicked notification to the inbox and then to its chat, asking `isCurrent` again after
 * each wait so that an ended context opens no chat. A failure rejects, and `InboxMirror` then
 * doesn't acknowledge the target.
 */
import type { InboxOpenTarget } from "#shared/notifications/inboxNotifications.ts";
import { sessionExists } from "../operations/sessionExists.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { openInboxSession } from "./inboxControl.ts";

/** Shows the inbox, and the clicked message's chat unless that has been deleted. */
export async function openInboxNotificationTarget({ sessionId, context }: InboxOpenTarget, isCurrent: () => boolean) {
  // Comes before the checks, so the inbox shows even without a session.
  shellSlots().openWorkspaceTarget({ kind: "inbox" });
  if (!sessionId || !isCurrent() || !(await sessionExists(sessionId)) || !isCurrent()) return;
  await openInboxSession(sessionId);
  const { accountId, companyId } = context;
  const contextLease = { accountId, companyId, contextLifecycleGeneration: null, isCurrent };
  if (isCurrent()) shellSlots().openChat({ sessionId, contextLease });
}
