/*
 * Binds the channels for system settings, updates, data transfer and telemetry to functions for
 * the page. Members made with `request` return a promise of the main process's answer, and those
 * made with `listen` take a listener and return the function that removes it. Only the start state
 * is sent without an answer. Where a page passes plain arguments, the member packs them into the
 * one object that its channel takes.
 */
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { MainChannels } from "./mainChannels.ts";

/**
 * Keeps no state of its own: a getter asks the main process on each call, so a page that wants to
 * follow a value needs the matching listener, where there is one.
 */
export function createSystemApis({ request, send, listen }: MainChannels) {
  return {
    systemAPI: {
      getLocale: request(IpcChannels.SYSTEM_GET_LOCALE),
      getAppIdentity: request(IpcChannels.SYSTEM_GET_APP_IDENTITY),
      closeBehavior: {
        get: request(IpcChannels.WINDOW_CLOSE_BEHAVIOR_GET),
        set: request(IpcChannels.WINDOW_CLOSE_BEHAVIOR_SET),
      },
      keepAwake: {
        getEnabled: request(IpcChannels.SYSTEM_KEEP_AWAKE_GET_ENABLED),
        setEnabled: request(IpcChannels.SYSTEM_KEEP_AWAKE_SET_ENABLED),
      },
      inboxNotifications: {
        getEnabled: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_GET_ENABLED),
        setEnabled: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SET_ENABLED),
        setLocale: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SET_LOCALE),
        getContext: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_GET_CONTEXT),
        onContextChanged: listen(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_CONTEXT_CHANGED),
        sync: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_SYNC),
        announce: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_ANNOUNCE),
        peekOpenTarget: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_PEEK_OPEN_TARGET),
        ackOpenTarget: request(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_ACK_OPEN_TARGET),
        onOpenTargetAvailable: listen(IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_OPEN_TARGET_AVAILABLE),
      },
    },
    updateAPI: {
      onUpdateAvailable: listen(IpcChannels.UPDATE_AVAILABLE),
      onUpdateDownloaded: listen(IpcChannels.UPDATE_DOWNLOADED),
      onDownloadProgress: listen(IpcChannels.UPDATE_DOWNLOAD_PROGRESS),
      onUpdateError: listen(IpcChannels.UPDATE_ERROR),
      onStateChanged: listen(IpcChannels.UPDATE_STATE),
      getSnapshot: request(IpcChannels.UPDATE_GET_SNAPSHOT),
      exportDiagnostics: request(IpcChannels.UPDATE_EXPORT_DIAGNOSTICS),
      check: request(IpcChannels.UPDATE_CHECK),
      // The page passes the bare id, and "u1" is sent as { updateSessionId: "u1" }. `install`
      // below does the same, so both name the update session that they act on.
      download: (updateSessionId: string) => request(IpcChannels.UPDATE_DOWNLOAD)({ updateSessionId }),
      install: (updateSessionId: string) => request(IpcChannels.UPDATE_INSTALL)({ updateSessionId }),
      quit: request(IpcChannels.UPDATE_QUIT),
      tellStartState: send(IpcChannels.UPDATE_START_STATE),
      isOnTrial: request(IpcChannels.UPDATE_IS_ON_TRIAL),
    },
    dataTransferAPI: {
      pickExportPath: request(IpcChannels.DATA_TRANSFER_PICK_EXPORT),
      pickImportPath: request(IpcChannels.DATA_TRANSFER_PICK_IMPORT),
      scanExport: request(IpcChannels.DATA_TRANSFER_SCAN_EXPORT),
      getPendingRendererPreferences: request(IpcChannels.DATA_TRANSFER_GET_PENDING_RENDERER_PREFERENCES),
      acknowledgePendingRendererPreferences: request(IpcChannels.DATA_TRANSFER_ACK_PENDING_RENDERER_PREFERENCES),
      preflightImport: request(IpcChannels.DATA_TRANSFER_PREFLIGHT_IMPORT),
      exportData: request(IpcChannels.DATA_TRANSFER_EXPORT),
      importData: request(IpcChannels.DATA_TRANSFER_IMPORT),
    },
    telemetry: {
      // The channel spells the name `event_name`: track("opened", { n: 1 }) sends { event_name:
      // "opened", properties: { n: 1 } }. The promise is handed back, so a rejection is the
      // caller's to handle.
      track: (eventName: string, properties: Record<string, unknown>) =>
        request(IpcChannels.TELEMETRY_TRACK)({ event_name: eventName, properties }),
    },
  };
}
