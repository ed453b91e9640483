import { type InboxChangedMessage, isSameContext } from "@korvane/protocol";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { useAgentPauses } from "../../files/useAgentPauses.ts";
import { currentLanguage, onDidChangeLanguage } from "../../i18n/i18n.ts";
import { queryClient } from "../operations/queryClient.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import type { SessionScope } from "../state/sessionScope.ts";
import { stopAll } from "../stopAll.ts";
import { InboxMirror } from "./InboxMirror.ts";
import { retryInboxStep } from "./retryInboxStep.ts";
import { useInboxBadgeStore } from "./useInboxBadgeStore.ts";

const MAX_STARTUP_QUEUE = 1000;

/** Runs while the agent serves this scope, with a fresh mirror for each context that the main process names. */
export function startInboxNotificationSync(scope: SessionScope): () => void {
  const notifications = window.systemAPI.inboxNotifications;
  const run = new AbortController();
  let mirror: InboxMirror | null = null;
  /** The messages created before the first context came; null from then on. */
  let startupQueue: Set<string> | null = new Set();

  function replaceMirror(next: InboxMirror | null): void {
    const queued = startupQueue ?? [];
    startupQueue = null;
    mirror?.stop();
    mirror = next;
    if (!next) return void useInboxBadgeStore.getState().reset();
    next.refresh();
    for (const messageId of queued) void next.announce(messageId);
    next.openPendingTarget();
  }

  function applyContext(context: InboxNotificationContext | null): void {
    replaceMirror(isSameContext(context, scope) ? new InboxMirror(context) : null);
  }

  async function readFirstContext(): Promise<void> {
    await retryInboxStep("Failed to get notification context", run.signal, async () => {
      const context = await notifications.getContext();
      if (startupQueue) applyContext(context);
    });
    if (startupQueue) replaceMirror(new InboxMirror(null));
  }

  function onInboxChanged(change: InboxChangedMessage): void {
    mirror?.onInboxChanged(change);
    if (change.reason === "created") showOtherRun();
    if (!startupQueue || change.reason !== "created" || !change.messageId) return;
    if (startupQueue.size < MAX_STARTUP_QUEUE) startupQueue.add(change.messageId);
    else console.warn("[inbox] Inbox notification startup queue is full");
  }

  function syncLocale(): void {
    void retryInboxStep("Failed to set notification locale", run.signal, () =>
      notifications.setLocale(currentLanguage()),
    );
  }

  const stop = stopAll(
    notifications.onContextChanged(applyContext),
    notifications.onOpenTargetAvailable(() => mirror?.openPendingTarget()),
    window.agentAPI.onInboxChanged(onInboxChanged),
    // Not called now: the company's language is about to be applied, and is told even if it stays the same.
    onDidChangeLanguage(syncLocale),
    () => run.abort(),
    () => replaceMirror(null),
  );
  void readFirstContext();
  return stop;
}

/**
 * The agent tells of a session's run only to the pages that follow it. None follows one that a task has just opened, nor one
 * that somebody has left, which may have changed what is open here.
 */
function showOtherRun(): void {
  useAgentPauses.setState(({ count }) => ({ count: count + 1 }));
  void queryClient.invalidateQueries({ queryKey: shellSlots().chatQueryKeys.sessionLists });
}
