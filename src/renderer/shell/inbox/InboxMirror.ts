import type { InboxChangedMessage } from "@korvane/protocol";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { type InboxNotificationMessage, MAX_NOTIFICATION_MESSAGES } from "#shared/notifications/inboxNotifications.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import { translate } from "../../i18n/i18n.ts";
import { buildInboxNotificationMessages } from "./buildInboxNotificationMessages.ts";
import { getInboxUnreadCount, listInbox } from "./inboxControl.ts";
import { openInboxNotificationTarget } from "./openInboxNotificationTarget.ts";
import { retryInboxStep } from "./retryInboxStep.ts";
import { useInboxBadgeStore } from "./useInboxBadgeStore.ts";

/**
 * Carries the agent's inbox to the badge, the tray and the system's notifications, for one notification context.
 * After `stop`, no answer and no timer of it has any effect.
 */
export class InboxMirror {
  private readonly life = new AbortController();
  private readonly queue = new SerialQueue();
  private readonly announcing = new Set<string>();
  /** Only the answer to the newest request of each kind is used. */
  private readonly newest = { count: 0, summaries: 0 };
  private unreadCount = 0;
  private summaries: InboxNotificationMessage[] = [];

  /** Without a context the main process can't be told anything, and only the badge is kept current. */
  constructor(private readonly context: InboxNotificationContext | null) {}

  stop(): void {
    this.life.abort();
  }

  onInboxChanged({ reason, messageId }: InboxChangedMessage): void {
    const badge = useInboxBadgeStore.getState();
    if (reason === "created") {
      badge.incrementUnreadCount();
      badge.addPending();
      if (messageId) void this.announce(messageId);
    } else {
      badge.notifyMutation();
    }
    this.refresh();
  }

  refresh(): void {
    void this.retry("Failed to refresh Inbox unread count", () => this.readUnreadCount());
    if (this.context) void this.retry("Failed to refresh Inbox notification summaries", () => this.readSummaries());
  }

  async announce(messageId: string): Promise<void> {
    const { context } = this;
    if (!context || this.announcing.has(messageId)) return;
    this.announcing.add(messageId);
    await this.retry("Failed to deliver Inbox notification", async () => {
      const [message] = await readUnread({ id: messageId, pageSize: 1 });
      if (message && this.isLive()) await window.systemAPI.inboxNotifications.announce(message, context);
    });
    this.announcing.delete(messageId);
  }

  /** Opens what the user has clicked outside the window, if anything. */
  openPendingTarget(): void {
    this.inTurn("Failed to open Inbox notification target", async (context) => {
      const { peekOpenTarget, ackOpenTarget } = window.systemAPI.inboxNotifications;
      const target = await peekOpenTarget(context);
      if (!target || !this.isLive()) return;
      await openInboxNotificationTarget(target, () => this.isLive());
      if (this.isLive()) await ackOpenTarget(target.operationId, context);
    });
  }

  private async readUnreadCount(): Promise<void> {
    const request = ++this.newest.count;
    const { count } = await getInboxUnreadCount();
    if (request !== this.newest.count || !this.isLive()) return;
    this.unreadCount = count;
    if (count === 0) this.summaries = [];
    useInboxBadgeStore.getState().setUnreadCount(count);
    this.pushSnapshot();
  }

  private async readSummaries(): Promise<void> {
    const request = ++this.newest.summaries;
    const summaries = await readUnread({ pageSize: MAX_NOTIFICATION_MESSAGES });
    if (request !== this.newest.summaries) return;
    this.summaries = summaries;
    this.pushSnapshot();
  }

  /** The snapshot is taken when its turn has come, so that a retry never brings back an older one. */
  private pushSnapshot(): void {
    this.inTurn("Failed to sync Inbox notification snapshot", (context) => {
      const { unreadCount, summaries } = this;
      return window.systemAPI.inboxNotifications.sync(
        { unreadCount, messages: unreadCount > 0 ? summaries : [] },
        context,
      );
    });
  }

  /** Steps of one kind run one after another. */
  private inTurn(failureText: string, step: (context: InboxNotificationContext) => Promise<void>): void {
    const { context } = this;
    if (!context) return;
    void this.retry(failureText, () => this.queue.run(failureText, () => (this.isLive() ? step(context) : undefined)));
  }

  private retry(failureText: string, step: () => Promise<unknown>): Promise<boolean> {
    return retryInboxStep(failureText, this.life.signal, step);
  }

  private isLive(): boolean {
    return !this.life.signal.aborted;
  }
}

async function readUnread(params: { id?: string; pageSize: number }): Promise<InboxNotificationMessage[]> {
  const { items } = await listInbox({ scope: "unread", ...params });
  return buildInboxNotificationMessages(items, translate("inbox-notifications:fallbackTitle"));
}
