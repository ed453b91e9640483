/*
 * Holds the application still around a piece of work on the profile. Each call goes through one
 * SerialQueue, then closes the write gate, blocks browser launches, closes the running browsers
 * and runs the work inside the agent's stopped phase. Before the work starts, the open database's
 * log is checkpointed into its main file, and a checkpoint that stays busy fails the call.
 */
import type { Database } from "@korvane/db";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { AgentRef } from "../agent-host/AgentRef.ts";
import type { WriteGate } from "../app/lifecycle/WriteGate.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";

export interface RuntimeParts {
  browserMode: Pick<BrowserMode, "blockLaunches" | "closeAllBrowserRuntimes">;
  agentRef: Pick<AgentRef, "whileStopped">;
  getMainDatabase(): Database | undefined;
  writeGate: Pick<WriteGate, "enter">;
}

export type WithQuiescedRuntime = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Runs work while nothing writes to the profile. The agent comes back however it ends; the browsers stay closed. */
export function createRuntimeQuiescer(parts: RuntimeParts): WithQuiescedRuntime {
  const { browserMode, agentRef, getMainDatabase, writeGate } = parts;
  const queue = new SerialQueue();
  return (work) =>
    queue.run("profile", async () => {
      const openGate = await writeGate.enter();
      const allowLaunches = browserMode.blockLaunches();
      try {
        await browserMode.closeAllBrowserRuntimes();
        return await agentRef.whileStopped(async () => {
          // Runs inside whileStopped, once the agent can no longer write. If it throws, the work
          // never begins.
          checkpoint(getMainDatabase());
          return work();
        });
      } finally {
        allowLaunches();
        openGate();
      }
    });
}

/** A database that isn't open has nothing to write. */
function checkpoint(database: Database | undefined): void {
  if (!database?.open) return;
  const rows = database.pragma("wal_checkpoint(TRUNCATE)") as { busy: number; log: number; checkpointed: number }[];
  // SQLite answers 0, -1, -1 without a write-ahead log, which passes; busy 1 throws.
  if (rows.every(({ busy, log, checkpointed }) => busy === 0 && log === checkpointed)) return;
  throw Object.assign(new Error("SQLite checkpoint is busy"), { code: "DATABASE_IN_USE" });
}
