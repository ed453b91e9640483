/*
 * Binds the channels for project history, composer drafts, favorites and workspace sessions to
 * functions for the page. The draft lifecycle runs the other way: the main process asks the page
 * to prepare, and the page replies through `acknowledge` with the id that it was given.
 */
import { check, nonEmptyText, strictRecord } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { MainChannels } from "./mainChannels.ts";

/**
 * Unknown fields are refused too, so { requestId: "a", extra: 1 } doesn't pass, nor does an empty
 * id or one of 129 characters.
 */
const DraftRequest = strictRecord({ requestId: nonEmptyText.max(128) });

export function createLocalDataApis({ request, send, listen }: MainChannels) {
  // The channel is bound here, the page adds its listener later and gets back the function that
  // removes it. A malformed payload is dropped without calling the listener.
  const onDraftRequest =
    (channel: "chat:draft:prepare" | "chat:draft:release") => (listener: (requestId: string) => void) =>
      listen(channel)((payload) => {
        const draftRequest = check(DraftRequest, payload);
        if (draftRequest.ok) listener(draftRequest.value.requestId);
      });

  return {
    chatProjectHistoryAPI: {
      list: request(IpcChannels.CHAT_PROJECT_HISTORY_LIST),
      record: request(IpcChannels.CHAT_PROJECT_HISTORY_RECORD),
    },
    chatComposerDraftAPI: {
      load: request(IpcChannels.CHAT_COMPOSER_DRAFT_LOAD),
      save: request(IpcChannels.CHAT_COMPOSER_DRAFT_SAVE),
      clear: request(IpcChannels.CHAT_COMPOSER_DRAFT_CLEAR),
      associate: request(IpcChannels.CHAT_COMPOSER_DRAFT_ASSOCIATE),
      listPending: request(IpcChannels.CHAT_COMPOSER_DRAFT_LIST_PENDING),
      discardPending: request(IpcChannels.CHAT_COMPOSER_DRAFT_DISCARD_PENDING),
      inspectUnreadable: request(IpcChannels.CHAT_COMPOSER_DRAFT_INSPECT_UNREADABLE),
      backupUnreadable: request(IpcChannels.CHAT_COMPOSER_DRAFT_BACKUP_UNREADABLE),
      listUnreadableBackups: request(IpcChannels.CHAT_COMPOSER_DRAFT_LIST_UNREADABLE_BACKUPS),
      readUnreadableBackup: request(IpcChannels.CHAT_COMPOSER_DRAFT_READ_UNREADABLE_BACKUP),
      deleteUnreadableBackup: request(IpcChannels.CHAT_COMPOSER_DRAFT_DELETE_UNREADABLE_BACKUP),
      checkAttachments: request(IpcChannels.CHAT_COMPOSER_DRAFT_CHECK_ATTACHMENTS),
    },
    chatComposerDraftLifecycleAPI: {
      onPrepare: onDraftRequest(IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE),
      onRelease: onDraftRequest(IpcChannels.CHAT_COMPOSER_DRAFT_RELEASE),
      // Goes one way, so the page isn't told whether it arrived. The id is what ties the result to
      // its prepare request.
      acknowledge: (requestId: string, ok: boolean) =>
        send(IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE_RESULT)({ requestId, ok }),
    },
    favoritesAPI: {
      list: request(IpcChannels.FAVORITES_LIST),
      add: request(IpcChannels.FAVORITES_ADD),
      remove: request(IpcChannels.FAVORITES_REMOVE),
      isFavorite: request(IpcChannels.FAVORITES_IS_FAVORITE),
    },
  };
}

/**
 * Separate from the object above because `startBridge` spreads that one's members, but exposes
 * this one whole under a single name.
 */
export function createWorkspaceApi({ request }: MainChannels) {
  return {
    loadSession: request(IpcChannels.WORKSPACE_LOAD_SESSION),
    saveSession: request(IpcChannels.WORKSPACE_SAVE_SESSION),
  };
}
