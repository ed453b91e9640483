/*
 * Builds the actions behind the rows' tools, the batch bar and the button that clears the unread
 * state. Ignoring and putting off share one path: send the request, clear the selection, reload,
 * then record telemetry. Opening and analyzing first settle an unread message, then open its
 * session in the chat. Each action is wrapped so that a failure is logged and shown as a toast,
 * and telemetry comes after the request, so a failed one records nothing.
 */
import { uniq } from "es-toolkit";
import { openChat } from "../../chat/openers/openChat.ts";
import type { Translate } from "../../i18n/i18n.ts";
import {
  clearInboxUnread,
  deferInboxMessages,
  getInboxUnreadCount,
  ignoreInboxMessages,
  openInboxSession,
} from "../../shell/inbox/inboxControl.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { sessionExists } from "../../shell/operations/sessionExists.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { type InboxListItem, isIntervention } from "./InboxListItem.ts";

export type InboxActions = ReturnType<typeof inboxActions>;

/** What a person can do with messages. None of these rejects. */
export function inboxActions(page: { t: Translate<"inbox">; reload(): Promise<void>; clearSelection(): void }) {
  const { t, reload, clearSelection } = page;

  // Takes a request that is already under way. If it rejects, the selection stays as it was and
  // can be used for another try.
  async function change(request: Promise<unknown>): Promise<void> {
    await request;
    clearSelection();
    await reload();
  }

  // `ignoreAll` and `telling` stand below this return and can be used here because function
  // declarations are hoisted. A `const` in their place would throw.
  return {
    ignore: telling("Failed to ignore inbox message", async (item: InboxListItem) => {
      await change(ignoreInboxMessages([item.id]));
      trackAction(item, "ignore");
    }),

    handleLater: telling("Failed to defer inbox message", async (item: InboxListItem) => {
      await change(deferInboxMessages([item.id]));
      trackAction(item, "snooze");
    }),

    open: telling("Failed to open inbox session", async (item: InboxListItem) => {
      const { id, sessionId, status, type } = item;
      if (!sessionId) return;
      // Asked before anything is changed, so a message whose session is gone keeps its status.
      if (!(await sessionExists(sessionId))) return void toast.error(t("sessionDeleted"));
      // Ignoring a question would stop the very session that is about to open, so it is deferred
      // instead. A message that isn't unread keeps its status.
      if (status === "unread") await (isIntervention(type) ? deferInboxMessages([id]) : ignoreInboxMessages([id]));
      await openInboxSession(sessionId);
      openChat({ sessionId });
      await reload();
      trackAction(item, "open_session");
    }),

    analyze: telling("Failed to handle analyze action", async (item: InboxListItem) => {
      const { id, sessionId, status } = item;
      if (!sessionId) return;
      // No check of the type as in `open`: the row offers this only for anomaly alerts, which ask
      // for no answer.
      if (status === "unread") await ignoreInboxMessages([id]);
      await openInboxSession(sessionId);
      openChat({ sessionId, content: [{ type: "text", value: t("analyzePrompt"), isOurs: true }], dispatch: "focus" });
      await reload();
      trackAction(item, "analyze");
    }),

    ignoreAll: telling("Failed to batch ignore inbox messages", ignoreAll),
    ignoreAllConfirmed: telling("Failed to confirm inbox ignore", ignoreAll),

    clearUnread: telling<void>("Failed to clear inbox unread state", async () => {
      // Read before the request, since the store may change while it runs. The count afterwards is
      // asked for, not taken to be 0, as messages can arrive meanwhile. Going from 5 to 2 reports
      // 3 cleared, going from 1 to 4 reports 0 and not -3.
      const { unreadCount: before, setUnreadCount } = useInboxBadgeStore.getState();
      await clearInboxUnread();
      const { count: after } = await getInboxUnreadCount();
      setUnreadCount(after);
      clearSelection();
      const counts = { unread_before: before, unread_after: after, cleared_count: Math.max(0, before - after) };
      trackTelemetryEvent("inbox_unread_cleared", { clear_scope: "all_unread", ...counts });
      await reload();
    }),
  };

  async function ignoreAll(items: InboxListItem[]): Promise<void> {
    if (items.length === 0) return;
    await change(ignoreInboxMessages(items.map(({ id }) => id)));
    // Sorted, so that the same types give the same list in whatever order the rows come.
    const types = uniq(items.map(({ type }) => type)).sort();
    trackTelemetryEvent("inbox_batch_cleared", {
      clear_scope: "selected",
      message_count: items.length,
      message_type_set: types,
      has_pending_items: types.some(isIntervention),
    });
  }

  // The returned promise resolves even when the action fails. The action has to be async: an error
  // thrown before it returns a promise would get past this `catch`.
  function telling<Subject>(logText: string, action: (subject: Subject) => Promise<void>) {
    return (subject: Subject) =>
      action(subject).catch((error) => {
        console.error(logText, error);
        toast.error(t("common:somethingWentWrong"));
      });
  }
}

/**
 * Sends one event at most. Some pairs match no branch and send nothing, such as any action on a
 * failed task or ignoring a completed one.
 */
function trackAction({ id, sessionId, type }: InboxListItem, action: "ignore" | "snooze" | "open_session" | "analyze") {
  if (!sessionId) return;
  const ids = { message_id: id, session_id: sessionId };
  if (isIntervention(type) && action !== "analyze") {
    trackTelemetryEvent("inbox_intervention_actioned", { ...ids, message_type: type, action });
  } else if (type === "anomaly_alert" && action !== "snooze") {
    trackTelemetryEvent("inbox_alert_actioned", { ...ids, message_type: type, action });
  } else if (type === "task_completed" && action === "open_session") {
    trackTelemetryEvent("inbox_task_completion_opened", { ...ids, message_type: type, open_source: "view_session" });
  }
}
