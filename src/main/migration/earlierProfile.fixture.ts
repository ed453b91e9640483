import { mkdirSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { createTestAgent, TEST_CONTEXT } from "@korvane/agent-core/testing";
import { closeDatabase, createDatabase } from "@korvane/db";
import type { AppContext } from "@korvane/protocol";
import { openMainDatabase } from "../storage/mainDatabase.ts";

export interface EarlierProfile {
  /** The earlier product's user-data folder. */
  folder: string;
  context?: AppContext;
  /** The first words of each chat. */
  chats?: string[];
}

/** A profile of the earlier product, in which people have worked. Returns the chats' ids. */
export async function writeEarlierProfile({ folder, context = TEST_CONTEXT, chats = ["hello"] }: EarlierProfile) {
  mkdirSync(folder, { recursive: true });
  const database = openMainDatabase(join(folder, "quorell.db"));
  const { accountId, companyId } = context;
  database
    .prepare("INSERT OR IGNORE INTO workspace_session VALUES (?, ?, ?, 5)")
    .run(accountId, companyId, '{"tabs":[]}');
  closeDatabase(database);

  const agent = createTestAgent({ home: join(folder, "korvane") });
  try {
    const window = await agent.signIn(context);
    const ids: string[] = [];
    for (const words of chats) ids.push((await window.run(words)).sessionId);
    await agent.ask("unloadContext");
    return ids;
  } finally {
    agent.kill();
  }
}

/** As another maker's agent writes them: our agent can read none of it but the chats' ids. */
export function writeForeignCheckpoints(path: string, threadIds: string[]): void {
  const database = createDatabase(path);
  database.exec(`
    DROP TABLE IF EXISTS checkpoints;
    DROP TABLE IF EXISTS writes;
    CREATE TABLE checkpoints (
      thread_id TEXT NOT NULL, checkpoint_ns TEXT NOT NULL DEFAULT '', checkpoint_id TEXT NOT NULL, checkpoint BLOB,
      PRIMARY KEY (thread_id, checkpoint_ns, checkpoint_id));
    CREATE TABLE writes (thread_id TEXT NOT NULL, task_id TEXT NOT NULL, value BLOB);
    PRAGMA user_version = 0;`);
  const insert = database.prepare("INSERT INTO checkpoints VALUES (?, '', '1', x'00')");
  for (const id of threadIds) insert.run(id);
  closeDatabase(database);
}

/** Every file and folder, with what a write to it would change. */
export function pictureOf(folder: string): string[] {
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" }).sort();
  return paths.map((path) => {
    const { size, mtimeNs } = statSync(join(folder, path), { bigint: true });
    return `${path} ${size} ${mtimeNs}`;
  });
}
