import { check, checked, isSameContext, nonEmptyText, openRecord, z } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { InboxNotificationMessage, InboxNotificationSnapshot } from "#shared/notifications/inboxNotifications.ts";
import { SUPPORTED_UI_LANGUAGES } from "#shared/uiLanguage.ts";
import type { SessionCoordinator } from "../../auth/session/sessionCoordinator.ts";
import type { IpcRegistry } from "../IpcRegistry.ts";
import { createDesktopInboxNotifications } from "../notifications/createDesktopInboxNotifications.ts";
import { createInboxNotificationPreference } from "../notifications/createInboxNotificationPreference.ts";
import { sendToWindow } from "../pageEvents.ts";
import type { UserDataPaths } from "../userDataPaths.ts";
import type { TrayManager } from "../windows/TrayManager.ts";
import type { WindowManager } from "../windows/WindowManager.ts";
import type { ShellLanguage } from "./ShellLanguage.ts";
import { startUntilQuit } from "./startUntilQuit.ts";

type Coordinator = Pick<SessionCoordinator, "getNotificationContext" | "onNotificationContextChanged">;
type Managers = { windowManager: WindowManager; trayManager: TrayManager };

export interface InboxIpcParts {
  shell: Shell;
  paths: Pick<UserDataPaths, "notificationPreferencesPath">;
  language: ShellLanguage;
  /** The path of the hover window's bridge script. */
  trayHoverBridge: string;
  whenAuthReady: Promise<{ auth: { coordinator: Coordinator } }>;
  whenWindowReady: Promise<Managers>;
  log: Logger;
}

const NamedContext = openRecord({ accountId: nonEmptyText, companyId: nonEmptyText, revision: z.int().nonnegative() });

export function registerInboxNotificationIpc(registry: IpcRegistry, parts: InboxIpcParts): void {
  parts.whenAuthReady.catch((error) => parts.log.warn("[inbox-notifications] auth initialization failed", error));
  const inbox = startUntilQuit(parts.shell.app, parts.log, {
    gate: Promise.all([parts.whenAuthReady, parts.whenWindowReady.then(untilTraySettled)]),
    start: ([{ auth }, managers]) => startInbox(auth.coordinator, managers, parts),
    startFailure: "[inbox-notifications] initialization failed",
    disposeFailure: "[inbox-notifications] failed to dispose service",
  });

  // Nothing is awaited between `serviceFor` and its use, or the company could change in between.
  registry
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_GET_ENABLED, async () => (await inbox).service.getEnabled())
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SET_ENABLED, async (_sender, given) => {
      const enabled = checked(z.boolean(), given);
      return (await inbox).service.setEnabled(enabled);
    })
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SET_LOCALE, async (_sender, given) => {
      const language = checked(z.enum(SUPPORTED_UI_LANGUAGES), given);
      parts.language.setShellLanguage(language);
      (await inbox).service.setLocale(language);
    })
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_GET_CONTEXT, async () => (await inbox).getContext())
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SYNC, async (_sender, given, context) => {
      const snapshot = checked(InboxNotificationSnapshot, given);
      (await inbox).serviceFor(context).applySnapshot(snapshot);
    })
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_ANNOUNCE, async (_sender, given, context) => {
      const message = checked(InboxNotificationMessage, given);
      (await inbox).serviceFor(context).announce(message);
    })
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_PEEK_OPEN_TARGET, async (_sender, context) =>
      (await inbox).serviceFor(context).peekOpenTarget(),
    )
    .handle(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_ACK_OPEN_TARGET, async (_sender, given, context) => {
      const operationId = checked(nonEmptyText, given);
      (await inbox).serviceFor(context).ackOpenTarget(operationId);
    });
}

async function untilTraySettled(managers: Managers): Promise<Managers> {
  await managers.trayManager.create();
  return managers;
}

/** The notification service, following the session's context and telling the main window of every change. */
function startInbox(coordinator: Coordinator, managers: Managers, parts: InboxIpcParts) {
  const { paths, log } = parts;
  const preference = createInboxNotificationPreference(paths.notificationPreferencesPath, log);
  const { service, dispose } = createDesktopInboxNotifications({ ...parts, ...managers, preference });

  service.setContext(coordinator.getNotificationContext());
  const stopFollowing = coordinator.onNotificationContextChanged((context) => {
    service.setContext(context);
    const window = managers.windowManager.getMain();
    try {
      if (window) sendToWindow(window, IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_CONTEXT_CHANGED, context);
    } catch (error) {
      log.warn("[inbox-notifications] context broadcast failed", error);
    }
  });

  return {
    service,
    getContext: () => coordinator.getNotificationContext(),
    serviceFor(context: unknown) {
      requireCurrent(context, coordinator.getNotificationContext());
      return service;
    },
    dispose() {
      stopFollowing();
      dispose();
    },
  };
}

function requireCurrent(given: unknown, current: InboxNotificationContext | null): void {
  const named = check(NamedContext, given);
  if (named.ok && isSameContext(named.value, current) && named.value.revision === current?.revision) return;
  throw Object.assign(new Error("Inbox notification context is stale"), { code: "NOTIFICATION_CONTEXT_STALE" });
}
