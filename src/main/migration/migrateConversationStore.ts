/*
 * Brings one company's chats from the earlier agent home into ours, working on copies in a staging
 * folder. The sessions are read first, then cut down to those that have a thread in the copied
 * checkpoints; the list of kept ids steers each later copy. With no folder at the target, a whole
 * new store is filled, checked and renamed into place. With a folder there, the checkpoints and
 * then the rows are added to the store inside it. Both ways end in the same filling step, which
 * runs in one transaction.
 */
import { existsSync, lstatSync, mkdirSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { bootstrapAgentDatabase } from "@korvane/agent-core/store";
import { closeDatabase, createDatabase, type Database, hasTable, openDatabaseReadOnly } from "@korvane/db";
import { flushFolder, isInside } from "@korvane/files";
import { rewriteWorkspaces } from "../data-transfer/import/adoptAgentStore.ts";
import { copyLegacyDatabase, requireSound } from "./copyLegacyDatabase.ts";
import { copyableColumns, copyTableRowsByColumnIntersection, type RowCopy } from "./copyTableRows.ts";
import { withStagingFolder } from "./stagingFolders.ts";

export interface AgentHomes {
  /** The earlier product's user-data folder. */
  sourceUserDataDir: string;
  /**
   * Both homes have the same layout: the company's relative path is joined to each, so a store
   * keeps its place under the home.
   */
  sourceAgentHome: string;
  targetAgentHome: string;
  /** On the disk of the target. */
  stagingDir: string;
}

export interface StoreCounts {
  /** The agent can't go on with them. */
  skippedSessions: number;
  /**
   * These four count what this run has copied. They are zero when the chats had come before, while
   * `skippedSessions` is still counted.
   */
  sessions: number;
  turns: number;
  messages: number;
  messageParts: number;
}

export interface MigratedStore {
  counts: StoreCounts;
  /** Of the skipped sessions, those in which somebody has written. */
  lostChats: number;
}

/** The agent can't go on with any chat of the store. */
export class NoRecoverableCheckpointsError extends Error {
  /**
   * Begins the text that `${error}` gives, and so the line that the caller keeps for the log.
   */
  override readonly name = "NoRecoverableCheckpointsError";
  readonly code = "NO_RECOVERABLE_CHECKPOINTS";

  /**
   * Carries the counts itself, because the caller gets no `MigratedStore` when this is thrown and
   * still has to add them up.
   */
  constructor(
    readonly skippedSessions: number,
    readonly lostChats: number,
    options?: ErrorOptions,
  ) {
    super("No recoverable checkpoints for conversation store", options);
  }
}

interface LegacySession {
  id: string;
  /** 1 when somebody has written in it. */
  isUsed: number;
}

/**
 * What both ways of filling need. `kept` holds the session ids that may be copied; `isLeftBehind`
 * is true for paths inside the earlier user-data folder, not only inside its agent home.
 */
interface Filling {
  kept: string[];
  targetFolder: string;
  isLeftBehind(path: string): boolean;
}

/**
 * Takes the ids as one JSON text, so the statement stays the same for any number of sessions.
 * Bound to `["s1","s2"]` it matches these two; bound to `[]` it matches nothing.
 */
const OF_SESSIONS = "IN (SELECT value FROM json_each(?))";

/**
 * Copies the chats of one company into a store of our own, which appears in its place in one step. Where an earlier try
 * has failed, the company may have been worked with since: then they join what is there.
 */
export async function migrateConversationStore(companyFolder: string, homes: AgentHomes): Promise<MigratedStore> {
  const sourceFolder = join(homes.sourceAgentHome, companyFolder);
  const targetFolder = join(homes.targetAgentHome, companyFolder);

  return withStagingFolder(homes.stagingDir, "conversations", async (folder) => {
    const sourceCopy = join(folder, "source.sqlite");
    await copyLegacyDatabase(join(sourceFolder, "store.sqlite"), sourceCopy, "Legacy conversation store");
    const source = openDatabaseReadOnly(sourceCopy);
    try {
      const staged = join(folder, "company");
      // Only this subfolder is moved to the target. What lies beside it, such as `source.sqlite`,
      // goes away with the staging folder.
      mkdirSync(staged);
      const sessions = readSessions(source);
      const checkpointPath = join(staged, "checkpoints.sqlite");
      // Runs before anything is written at the target: when no session can be kept it throws, and
      // the target stays as it was.
      const kept = await copyCheckpoints(join(sourceFolder, "checkpoints.sqlite"), checkpointPath, sessions);
      const isLeftBehind = (path: string) => isInside(homes.sourceUserDataDir, path);
      const filling = { kept, targetFolder, isLeftBehind };
      // With sessions a and c written in, b empty and only a kept, `skippedSessions` is 3 - 1 = 2
      // and `lostChats` is 2 - 1 = 1.
      const result = (copied: Omit<StoreCounts, "skippedSessions">) => ({
        counts: { skippedSessions: sessions.length - kept.length, ...copied },
        lostChats: countUsed(sessions) - countUsed(sessions.filter(({ id }) => kept.includes(id))),
      });
      if (existsSync(targetFolder)) return result(joinStore(source, checkpointPath, filling));

      const storePath = join(staged, "store.sqlite");
      // `staged` holds the copied checkpoints already, so the bootstrap is given another path for
      // its own, outside the folder that is moved.
      bootstrapAgentDatabase(storePath, join(folder, "unused.sqlite"));
      const copied = fillStore(source, storePath, filling);
      // Has to pass before the move, since from then on the folder counts as the company's store.
      requireSound(storePath, "Migrated conversation store");
      await moveIntoPlace(staged, targetFolder);
      return result(copied);
    } finally {
      // Runs on each way out, and before the staging folder with the open file in it is removed.
      closeDatabase(source);
    }
  });
}

/**
 * Both tables are asked for up front because the query reads both. A session with an empty id
 * isn't returned, so it isn't counted as skipped either.
 */
function readSessions(source: Database): LegacySession[] {
  if (!hasTable(source, "session")) throw refusal("Legacy conversation store has no session table");
  if (!hasTable(source, "turn")) throw refusal("Unsupported legacy conversation table: turn");
  const isUsed = "EXISTS (SELECT 1 FROM turn WHERE turn.session_id = session.id)";
  return source.prepare<[], LegacySession>(`SELECT id, ${isUsed} AS isUsed FROM session WHERE id <> ''`).all();
}

const countUsed = (sessions: LegacySession[]) => sessions.filter(({ isUsed }) => isUsed).length;

/** Returns the sessions that the agent can go on with. */
async function copyCheckpoints(sourcePath: string, copyPath: string, sessions: LegacySession[]): Promise<string[]> {
  // A missing file, a symbolic link (`lstatSync` doesn't follow it) and a failed copy end alike:
  // no session can be kept, and the reason stays in `cause`.
  try {
    if (!lstatSync(sourcePath).isFile()) throw refusal("The checkpoints are no file");
    await copyLegacyDatabase(sourcePath, copyPath, "Staged checkpoint");
  } catch (cause) {
    throw new NoRecoverableCheckpointsError(sessions.length, countUsed(sessions), { cause });
  }
  const checkpoints = createDatabase(copyPath);
  try {
    // Without these tables there are no known threads, which leads to the same error below as
    // threads that match no session.
    const isUsable = hasTable(checkpoints, "checkpoints") && hasTable(checkpoints, "writes");
    const threads = isUsable ? checkpoints.prepare("SELECT DISTINCT thread_id FROM checkpoints").pluck().all() : [];
    const known = new Set(threads);
    const kept = sessions.map(({ id }) => id).filter((id) => known.has(id));
    // A store without sessions ends here too, with both counts at 0.
    if (kept.length === 0) throw new NoRecoverableCheckpointsError(sessions.length, countUsed(sessions));
    return kept;
  } finally {
    closeDatabase(checkpoints);
  }
}

/** Adds all of the chats or none. Once they have come they aren't touched again, nor do deleted ones return. */
function joinStore(source: Database, checkpointCopy: string, filling: Filling): Omit<StoreCounts, "skippedSessions"> {
  const storePath = join(filling.targetFolder, "store.sqlite");
  const checkpointPath = join(filling.targetFolder, "checkpoints.sqlite");
  // Must come before the read-only open, which needs a store file with a `session` table.
  bootstrapAgentDatabase(storePath, checkpointPath);
  const store = openDatabaseReadOnly(storePath);
  try {
    const find = store.prepare(`SELECT 1 FROM session WHERE id ${OF_SESSIONS}`);
    // One id found is enough to stop: the rows come in one transaction, so if s1 of s1 and s2 is
    // there, s2 came with it.
    if (find.get(JSON.stringify(filling.kept))) return { sessions: 0, turns: 0, messages: 0, messageParts: 0 };
  } finally {
    closeDatabase(store);
  }
  // The checkpoints go first. If the filling then fails, the store has none of these sessions, so
  // the next try gets past the check above and replaces the checkpoints.
  joinCheckpoints(checkpointCopy, checkpointPath, filling.kept);
  return fillStore(source, storePath, filling);
}

function joinCheckpoints(copyPath: string, checkpointPath: string, kept: string[]): void {
  const [copy, checkpoints] = [openDatabaseReadOnly(copyPath), createDatabase(checkpointPath)];
  try {
    // Another maker's agent wrote them otherwise. Ours goes on from the messages then.
    const isOurs = copy.prepare("SELECT 1 FROM pragma_table_info('checkpoints') WHERE name = 'state'").get();
    if (!isOurs) return;
    const value = JSON.stringify(kept);
    // Deleting and copying belong together. Rows from a try that got no further are replaced
    // instead of doubled, and a failed copy brings the deleted ones back.
    checkpoints.transaction(() => {
      checkpoints.prepare(`DELETE FROM checkpoints WHERE thread_id ${OF_SESSIONS}`).run(value);
      const filter = { where: `thread_id ${OF_SESSIONS}`, value };
      copyTableRowsByColumnIntersection(copy, checkpoints, "checkpoints", { filter });
    })();
  } finally {
    closeDatabase(copy);
    closeDatabase(checkpoints);
  }
}

function fillStore(source: Database, storePath: string, filling: Filling): Omit<StoreCounts, "skippedSessions"> {
  const { kept, targetFolder, isLeftBehind } = filling;
  const store = createDatabase(storePath);
  try {
    // The copied sessions are given to this store's default agent, as the agent they name in the
    // source belongs to the other store.
    const agentId = store.prepare<[], string>("SELECT id FROM agent WHERE is_default = 1").pluck().get();
    if (!agentId) throw refusal("Missing default Korvane agent in migration store");
    const overrides = { agent_id: agentId };
    // Checked before the first row is written. The further tables copied below aren't asked for
    // here, so a source can lack `session_compaction` and still come.
    for (const table of ["session", "turn", "message", "message_part"]) {
      const isCopyable = copyableColumns(source, store, table, table === "session" ? overrides : {}).length > 0;
      if (!isCopyable) throw refusal(`Unsupported legacy conversation table: ${table}`);
    }

    const value = JSON.stringify(kept);
    const copy = (table: string, where: string, more: RowCopy = {}) =>
      copyTableRowsByColumnIntersection(source, store, table, { ...more, filter: { where, value } });
    // All tables and the changed workspaces are committed together. `joinStore` relies on this
    // when it takes one session for the whole.
    return store.transaction(() => {
      const copied = {
        sessions: copy("session", `id ${OF_SESSIONS}`, { overrides }),
        turns: copy("turn", `session_id ${OF_SESSIONS}`),
        messages: copy("message", `session_id ${OF_SESSIONS}`),
        messageParts: copy("message_part", `message_id IN (SELECT id FROM message WHERE session_id ${OF_SESSIONS})`),
      };
      copy("session_compaction", `session_id ${OF_SESSIONS}`);
      copy("chat_turn_presentation_tombstone", `session_id ${OF_SESSIONS}`);
      // Reached through its turn, as message parts are through their message; the inner query
      // reads the source, not the store being filled.
      copy("turn_timeline_item", `turn_id IN (SELECT id FROM turn WHERE session_id ${OF_SESSIONS})`);
      // Or the agent would go on writing into the earlier product's folder.
      rewriteWorkspaces(store, targetFolder, isLeftBehind);
      return copied;
    })();
  } finally {
    closeDatabase(store);
  }
}

/**
 * Looks at the target again, because it may have been made while the copies were written. Even an
 * empty folder is refused, since on some systems a rename would replace it. A later try then finds
 * the folder and joins the store in it.
 */
async function moveIntoPlace(staged: string, targetFolder: string): Promise<void> {
  if (existsSync(join(targetFolder, "store.sqlite"))) {
    throw refusal("Target conversation store was created during migration");
  }
  mkdirSync(dirname(targetFolder), { recursive: true });
  if (existsSync(targetFolder)) throw refusal("Target conversation company was created during migration");
  // One step only because the staging folder is on the target's disk; across disks a rename fails.
  // The parent is flushed next so that the new name outlasts a power cut.
  renameSync(staged, targetFolder);
  await flushFolder(dirname(targetFolder));
}

/**
 * The caller counts such an error as a failed store that another try may bring, unless it became
 * the `cause` of a `NoRecoverableCheckpointsError`.
 */
function refusal(message: string): Error {
  return Object.assign(new Error(message), { code: "LEGACY_STORE_REFUSED" });
}
