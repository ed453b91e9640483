/*
 * Holds the inbox state of one context and turns it into a summary for the tray, system
 * notifications and a single pending open target. New snapshots and languages end in the
 * showSummary hook, while announced messages go through notify. A click on a menu entry or a
 * message's notification stores the target and signals that it is there; it is then peeked at and
 * acknowledged by its id. Leaving a context clears all this except the snapshot, which setContext
 * replaces with an empty one.
 */
import { randomUUID } from "node:crypto";
import type { Notifications } from "@korvane/shell";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { mainNotificationTexts } from "#shared/i18n/mainTexts.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import {
  type InboxNotificationMessage,
  type InboxNotificationSnapshot,
  type InboxOpenTarget,
  MAX_NOTIFICATION_MESSAGES,
} from "#shared/notifications/inboxNotifications.ts";
import { DEFAULT_LANGUAGE, type UiLanguage } from "#shared/uiLanguage.ts";
import type { InboxNotificationPreference } from "./createInboxNotificationPreference.ts";
import { formatInboxNotificationBody, stripControlCharacters } from "./notificationLabels.ts";

export interface InboxEntry {
  label: string;
  open(): void;
}

/** What the tray and the badges show. */
export interface InboxSummary {
  language: UiLanguage;
  unreadCount: number;
  entries: InboxEntry[];
}

export interface InboxNotificationHooks {
  notifications: Notifications;
  preference: InboxNotificationPreference;
  showSummary(summary: InboxSummary): void;
  hideHoverList(): void;
  onOpenTargetAvailable(): void;
  log: Logger;
}

type ShownNotification = ReturnType<Notifications["show"]>;

const EMPTY: InboxNotificationSnapshot = { unreadCount: 0, messages: [] };

/** The inbox outside the window. All of it belongs to one context: after a change, nothing older shows or opens. */
export class InboxNotificationService {
  /**
   * Kept so that a change of language can redraw the summary without new data.
   */
  private snapshot = EMPTY;
  private language = DEFAULT_LANGUAGE;
  private context: InboxNotificationContext | null = null;
  /**
   * One slot: a newer click replaces a target that hasn't been acknowledged yet.
   */
  private openTarget: InboxOpenTarget | null = null;
  private readonly announcedIds = new Set<string>();
  private readonly shown = new Set<ShownNotification>();

  constructor(private readonly hooks: InboxNotificationHooks) {}

  setContext(context: InboxNotificationContext | null): void {
    this.hooks.hideHoverList();
    // Has to come before the assignment, since it sets the context to null.
    this.leaveContext();
    this.context = context;
    // The new context is already in force here, so a summary that can't be drawn costs a warning
    // and not the switch.
    try {
      this.applySnapshot(EMPTY);
    } catch (error) {
      this.hooks.log.warn("[inbox-notifications] failed to clear context", error);
    }
  }

  applySnapshot({ unreadCount, messages }: InboxNotificationSnapshot): void {
    // Sorts a copy, leaving the caller's array as it was, and cuts afterwards, so the oldest
    // messages are the ones dropped. The unread count isn't cut and can exceed the list.
    const newestFirst = messages.toSorted((a, b) => b.createdAt - a.createdAt);
    this.snapshot = { unreadCount, messages: newestFirst.slice(0, MAX_NOTIFICATION_MESSAGES) };
    this.showSummary();
  }

  setLocale(language: UiLanguage): void {
    if (language === this.language) return;
    this.language = language;
    this.showSummary();
  }

  /** Each message once. One that arrives while notifications are off isn't shown later either. */
  announce(message: InboxNotificationMessage): void {
    if (this.announcedIds.has(message.messageId)) return;
    if (this.getEnabled()) {
      const text = { title: stripControlCharacters(message.title), body: stripControlCharacters(message.summary) };
      this.notify(text, "[inbox-notifications] native notification failed")?.on("click", this.openerOf(message));
    }
    // Recorded after notify: if showing throws, the id stays unknown and a repeated announcement
    // can try again.
    this.announcedIds.add(message.messageId);
  }

  getEnabled(): boolean {
    return this.hooks.preference.getEnabled();
  }

  setEnabled(enabled: boolean): boolean {
    // Read before the change, because only the step from off to on is confirmed with a
    // notification. If saving throws, none is shown.
    const wasEnabled = this.getEnabled();
    const isEnabled = this.hooks.preference.setEnabled(enabled);
    if (isEnabled && !wasEnabled) {
      const { notificationsEnabledTitle: title, notificationsEnabledBody: body } = mainNotificationTexts[this.language];
      this.notify({ title, body }, "[inbox-notifications] explanatory notification failed");
    }
    return isEnabled;
  }

  peekOpenTarget(): InboxOpenTarget | null {
    return this.openTarget;
  }

  ackOpenTarget(operationId: string): void {
    // An acknowledgement of an earlier click leaves the target of a newer one in place.
    if (this.openTarget?.operationId === operationId) this.openTarget = null;
  }

  dispose(): void {
    this.leaveContext();
  }

  private leaveContext(): void {
    this.context = null;
    this.openTarget = null;
    this.announcedIds.clear();
    // Closing may run the "close" listener at once, which deletes from this set; a Set allows that
    // during iteration.
    for (const notification of this.shown) notification.close();
    this.shown.clear();
  }

  private showSummary(): void {
    const { unreadCount, messages } = this.snapshot;
    const entries = messages.map((message) => ({
      label: formatInboxNotificationBody(message),
      open: this.openerOf(message),
    }));
    this.hooks.showSummary({ language: this.language, unreadCount, entries });
  }

  /** A click may come long after: the system can keep a notification, or an open menu, that we have taken back. */
  private openerOf({ messageId, sessionId }: InboxNotificationMessage): () => void {
    // Captured when the opener is made and compared by identity on the click. A context object
    // with equal fields is still a different context, so old openers stay dead after a return to
    // the same account.
    const { context } = this;
    return () => {
      if (!context || context !== this.context) return;
      this.openTarget = { operationId: randomUUID(), messageId, ...(sessionId && { sessionId }), context };
      this.hooks.onOpenTargetAvailable();
    };
  }

  private notify(text: { title: string; body: string }, failureWarning: string): ShownNotification | undefined {
    const { notifications, log } = this.hooks;
    if (!notifications.isSupported()) return undefined;
    const notification = notifications.show(text);
    this.shown.add(notification);
    // Forgets a notification that has ended, so that leaveContext closes only those that may still
    // be there.
    notification.on("close", () => this.shown.delete(notification));
    notification.on("failed", (error) => {
      log.warn(failureWarning, error);
      this.shown.delete(notification);
    });
    return notification;
  }
}
