/*
 * Stores composer drafts as JSON text per account, company and key, with a second table for
 * unreadable ones that were set aside. Text from the draft table is parsed and checked at each
 * load, and saving and clearing load first to protect what can't be read. Discarding and setting
 * aside also demand the revision that the caller has seen, a hash of the stored text. Methods that
 * read before they write run in a transaction, so both steps take effect together or not at all.
 */
import { createHash, randomUUID } from "node:crypto";
import type { Database } from "@korvane/db";
import { type AppContext, checked, z } from "@korvane/protocol";
import { ChatComposerDraft, ChatDraftKey } from "#shared/localData/chatComposerDraft.ts";
import type {
  DraftAssociation,
  PendingDraftEntry,
  UnreadableDraft,
  UnreadableDraftBackupEntry,
} from "#shared/localData/storedEntries.ts";
import { IN_SCOPE } from "./mainDatabase.ts";

/**
 * Both limits apply to one account and company, not to the whole table.
 */
const MAX_BACKUPS = 20;
const MAX_BACKUP_BYTES = 8 * 1024 * 1024;

/**
 * Both fragments end within a WHERE clause, so further conditions have to begin with AND.
 */
const DRAFTS = `chat_composer_draft WHERE ${IN_SCOPE}`;
const BACKUPS = `chat_composer_draft_unreadable_backup WHERE ${IN_SCOPE}`;

/**
 * Composer drafts. A stored draft that can't be read (a later version wrote it, or it is damaged) is never overwritten
 * or deleted: loading, saving and clearing its key fail until `backupUnreadable` has set it aside.
 */
export function createChatDraftStore(database: Database) {
  const run = (sql: string, values: object) => void database.prepare(sql).run(values);
  // `pluck` gives the bare first column instead of a row object; without a row the result is
  // undefined.
  const readText = (sql: string, values: object) => database.prepare<object, string>(sql).pluck().get(values);

  // Checks the key, but leaves the text unparsed, so that unreadable drafts can be reached as
  // well.
  function storedText(scope: AppContext, key: unknown): string | undefined {
    return readText(`SELECT draft_json FROM ${DRAFTS} AND draft_key = @key`, {
      ...scope,
      key: checked(ChatDraftKey, key),
    });
  }

  // Null means that there is no row. Broken JSON or an unknown form throws, and `save` and `clear`
  // rely on that.
  function load(scope: AppContext, key: unknown): ChatComposerDraft | null {
    const text = storedText(scope, key);
    return text === undefined ? null : checked(ChatComposerDraft, JSON.parse(text));
  }

  // Checks nothing itself: callers must have made sure that the draft is readable or has been
  // copied.
  function remove(scope: AppContext, key: unknown): void {
    run(`DELETE FROM ${DRAFTS} AND draft_key = @key`, { ...scope, key });
  }

  // For an unreadable draft `load` throws, so the deletion isn't reached. A missing draft is no
  // error.
  function clear(scope: AppContext, key: unknown): void {
    if (load(scope, key)) remove(scope, key);
  }

  function inspectUnreadable(scope: AppContext, key: unknown): UnreadableDraft | null {
    const raw = storedText(scope, key);
    // Null covers both a missing draft and one that reads well, as neither has anything to set
    // aside.
    return raw === undefined || isReadable(raw) ? null : { raw, revision: revisionOf(raw) };
  }

  function assertRoomForBackup(scope: AppContext, raw: string): void {
    const sizes = database
      .prepare<AppContext, number>(`SELECT octet_length(draft_json) FROM ${BACKUPS}`)
      .pluck()
      .all(scope);
    // The sum starts with the new text, so 6,000,000 stored bytes and 3,000,000 new ones make
    // 9,000,000 and exceed 8,388,608. The count leaves the new copy out, hence `>=`: with 19
    // copies there is room for one more.
    const bytes = sizes.reduce((sum, size) => sum + size, Buffer.byteLength(raw));
    if (sizes.length >= MAX_BACKUPS || bytes > MAX_BACKUP_BYTES) throw new Error("Backup quota exceeded");
  }

  return {
    load,
    inspectUnreadable,
    clear: database.transaction(clear),

    save: database.transaction((scope: AppContext, key: unknown, draft: unknown): void => {
      const text = JSON.stringify(checked(ChatComposerDraft, draft));
      // Called only for its error: an unreadable draft under this key must not be overwritten.
      load(scope, key);
      run(
        `INSERT OR REPLACE INTO chat_composer_draft (account_id, company_id, draft_key, draft_json, updated_at)
         VALUES (@accountId, @companyId, @key, @text, @now)`,
        { ...scope, key, text, now: Date.now() },
      );
    }),

    /** Moves the draft of a new session to the session's own key, once that has an id. */
    associate: database.transaction((scope: AppContext, pendingKey: unknown, sessionKey: unknown): DraftAssociation => {
      const from = checked(ChatDraftKey, pendingKey);
      const to = checked(ChatDraftKey, sessionKey);
      if (!from.startsWith("pending:") || !to.startsWith("session:")) throw new Error("Invalid draft association");
      // Uses the raw text instead of `load`, so an unreadable pending draft can move too, and an
      // unreadable session draft still counts as a conflict.
      if (storedText(scope, from) === undefined) return "missing";
      if (storedText(scope, to) !== undefined) return "conflict";
      // Only the key changes; text and time of the last change stay.
      run(`UPDATE chat_composer_draft SET draft_key = @to WHERE ${IN_SCOPE} AND draft_key = @from`, {
        ...scope,
        from,
        to,
      });
      return "moved";
    }),

    // Lists unreadable drafts too, since the text is hashed and not parsed. The text itself is
    // left out of the entries.
    listPending(scope: AppContext): PendingDraftEntry[] {
      return database
        .prepare<AppContext, { draftKey: string; updatedAt: number; text: string }>(
          `SELECT draft_key AS draftKey, updated_at AS updatedAt, draft_json AS text FROM ${DRAFTS}
           AND draft_key GLOB 'pending:*' ORDER BY updated_at DESC, draft_key`,
        )
        .all(scope)
        .map(({ text, ...entry }) => ({ ...entry, revision: revisionOf(text) }));
    },

    discardPending: database.transaction((scope: AppContext, key: unknown, revision: unknown): void => {
      if (!checked(ChatDraftKey, key).startsWith("pending:")) throw new Error("Invalid pending draft key");
      const seen = checked(z.string().regex(/^[0-9a-f]{64}$/), revision);
      const text = storedText(scope, key);
      if (text === undefined || revisionOf(text) !== seen) throw new Error("Pending draft changed");
      // `clear` and not `remove`, so that even a matching revision can't delete an unreadable
      // draft.
      clear(scope, key);
    }),

    backupUnreadable: database.transaction((scope: AppContext, key: unknown, revision: unknown): void => {
      const unreadable = inspectUnreadable(scope, key);
      // Also throws when the draft has become readable or has gone since the caller looked.
      if (!unreadable || unreadable.revision !== revision) throw new Error("Unreadable draft changed");
      assertRoomForBackup(scope, unreadable.raw);
      // Copies within the database, so the stored text is kept as it is. The copy has to come
      // before the removal, as it reads the row that is then deleted.
      run(
        `INSERT INTO chat_composer_draft_unreadable_backup (id, account_id, company_id, draft_key, draft_json, backed_up_at)
         SELECT @id, account_id, company_id, draft_key, draft_json, @now FROM ${DRAFTS} AND draft_key = @key`,
        { ...scope, id: randomUUID(), key, now: Date.now() },
      );
      remove(scope, key);
    }),

    listUnreadableBackups(scope: AppContext): UnreadableDraftBackupEntry[] {
      return database
        .prepare<AppContext, UnreadableDraftBackupEntry>(
          `SELECT id, draft_key AS draftKey, backed_up_at AS backedUpAt FROM ${BACKUPS} ORDER BY backed_up_at DESC, id`,
        )
        .all(scope);
    },

    readUnreadableBackup(scope: AppContext, id: unknown): string | null {
      return (
        readText(`SELECT draft_json FROM ${BACKUPS} AND id = @id`, { ...scope, id: checked(z.uuid(), id) }) ?? null
      );
    },

    deleteUnreadableBackup(scope: AppContext, id: unknown): void {
      // An id that isn't a UUID throws; one that isn't found in this scope deletes nothing.
      run(`DELETE FROM ${BACKUPS} AND id = @id`, { ...scope, id: checked(z.uuid(), id) });
    },
  };
}

function isReadable(text: string): boolean {
  try {
    checked(ChatComposerDraft, JSON.parse(text));
    return true;
  } catch {
    return false;
  }
}

/**
 * Depends on the text alone, so saving the same text again keeps the revision.
 */
function revisionOf(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
