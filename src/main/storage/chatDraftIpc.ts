/*
 * Connects the draft channels to the draft store. Handlers are wrapped in `reading` or `writing`:
 * both unpack the payload and insist that its scope is the ready context, and `writing` also
 * passes the write gate. The check of attachments waits for the disk, so it verifies context and
 * draft both before and after.
 */
import { constants, stat, access as testAccess } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import type { AppContext } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import { createChatDraftStore } from "./chatDraftStore.ts";
import { type LocalDataAccess, readyContextNamed } from "./LocalDataAccess.ts";

/** The store checks each field that it is given. */
type DraftWork<Answer> = (scope: AppContext, request: Record<string, unknown>) => Answer;

export function registerChatDraftIpc(registry: IpcRegistry, access: LocalDataAccess): void {
  const drafts = createChatDraftStore(access.database);

  // Throws instead of giving null, so that a page learns that its draft wasn't stored. The store
  // gets the checked context, not the raw payload.
  function activeScope(scope: unknown): AppContext {
    const ready = readyContextNamed(access, scope);
    if (!ready) throw new Error("Chat draft context is no longer active");
    return ready;
  }

  const reading =
    <Answer>(work: DraftWork<Answer>) =>
    (_sender: unknown, payload: unknown) => {
      // `Object` turns null and undefined into an empty object, so a missing payload fails with
      // the error for an inactive context.
      const request: Record<string, unknown> = Object(payload);
      return work(activeScope(request.scope), request);
    };
  // Built on `reading`, so the scope is checked before the gate is asked.
  const writing = <Answer>(work: DraftWork<Answer>) =>
    reading((scope, request) => access.writeGate.runWrite(() => work(scope, request)));

  async function checkAttachments(scope: AppContext, { draftKey, expectedPaths }: Record<string, unknown>) {
    // Loads the draft anew at each call and compares its paths with those that the page expects,
    // order included. A missing draft counts as one without attachments.
    function unchangedPaths(): string[] {
      const paths = drafts.load(activeScope(scope), draftKey)?.attachments?.map(({ path }) => path) ?? [];
      if (!isDeepStrictEqual(paths, expectedPaths)) throw new Error("Draft attachments changed");
      return paths;
    }
    // The results keep the order of the paths, so the index can join them again below: [false,
    // true, false] names the first and third path. `isReadableFile` doesn't reject, so one missing
    // file can't end the check for the others.
    const available = await Promise.all(unchangedPaths().map(isReadableFile));
    // The company or the draft may have changed while the disk was asked.
    return unchangedPaths().filter((_path, index) => !available[index]);
  }

  // The two list methods are handed over directly, as they need the scope alone and ignore the
  // request.
  registry
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_LOAD,
      reading((scope, { draftKey }) => drafts.load(scope, draftKey)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_SAVE,
      writing((scope, { draftKey, draft }) => drafts.save(scope, draftKey, draft)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_CLEAR,
      writing((scope, { draftKey }) => drafts.clear(scope, draftKey)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_ASSOCIATE,
      writing((scope, { pendingKey, sessionKey }) => drafts.associate(scope, pendingKey, sessionKey)),
    )
    .handle(IpcChannels.CHAT_COMPOSER_DRAFT_CHECK_ATTACHMENTS, reading(checkAttachments))
    .handle(IpcChannels.CHAT_COMPOSER_DRAFT_LIST_PENDING, reading(drafts.listPending))
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_DISCARD_PENDING,
      writing((scope, { draftKey, revision }) => drafts.discardPending(scope, draftKey, revision)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_INSPECT_UNREADABLE,
      reading((scope, { draftKey }) => drafts.inspectUnreadable(scope, draftKey)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_BACKUP_UNREADABLE,
      writing((scope, { draftKey, revision }) => drafts.backupUnreadable(scope, draftKey, revision)),
    )
    .handle(IpcChannels.CHAT_COMPOSER_DRAFT_LIST_UNREADABLE_BACKUPS, reading(drafts.listUnreadableBackups))
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_READ_UNREADABLE_BACKUP,
      reading((scope, { id }) => drafts.readUnreadableBackup(scope, id)),
    )
    .handle(
      IpcChannels.CHAT_COMPOSER_DRAFT_DELETE_UNREADABLE_BACKUP,
      writing((scope, { id }) => drafts.deleteUnreadableBackup(scope, id)),
    );
}

/**
 * Read permission alone isn't enough, as a folder can have it too. Any error, such as a missing
 * file, gives false.
 */
async function isReadableFile(path: string): Promise<boolean> {
  try {
    await testAccess(path, constants.R_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
