import { lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import {
  type AgentHomes,
  migrateConversationStore,
  NoRecoverableCheckpointsError,
  type StoreCounts,
} from "./migrateConversationStore.ts";

export interface ConversationStoreMigrationSummary extends StoreCounts {
  discoveredStores: number;
  migratedStores: number;
  skippedStores: number;
}

export interface MigratedConversations {
  summary: ConversationStoreMigrationSummary;
  /** For the log. */
  failures: string[];
  /** Chats with which the agent can't go on, now or later. */
  lostChats: number;
  /** Stores that another try may bring. */
  failedStores: number;
}

/** Copies the chats of every account and company. A store that can't be copied is left out; the others still come. */
export async function migrateConversationStores(homes: AgentHomes): Promise<MigratedConversations> {
  const companyFolders = findStores(homes.sourceAgentHome);
  const summary = {
    discoveredStores: companyFolders.length,
    migratedStores: 0,
    skippedStores: 0,
    skippedSessions: 0,
    sessions: 0,
    turns: 0,
    messages: 0,
    messageParts: 0,
  };
  const failures: string[] = [];
  let lostChats = 0;
  let failedStores = 0;
  for (const companyFolder of companyFolders) {
    try {
      const { counts, ...store } = await migrateConversationStore(companyFolder, homes);
      lostChats += store.lostChats;
      summary.migratedStores++;
      for (const name of Object.keys(counts) as (keyof StoreCounts)[]) summary[name] += counts[name];
    } catch (error) {
      summary.skippedStores++;
      if (error instanceof NoRecoverableCheckpointsError) {
        summary.skippedSessions += error.skippedSessions;
        lostChats += error.lostChats;
      } else {
        failedStores++;
      }
      failures.push(`${companyFolder}: ${error}`);
    }
  }
  return { summary, failures, lostChats, failedStores };
}

/** The companies' folders that hold a store, as paths in the agent's home. */
function findStores(agentHome: string): string[] {
  const foldersIn = (path: string): string[] => {
    try {
      const entries = readdirSync(join(agentHome, path), { withFileTypes: true });
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(path, name));
    } catch {
      // Missing, or not for us to read: there is nothing to take over.
      return [];
    }
  };
  const companyFolders = foldersIn("accounts").flatMap((account) => foldersIn(join(account, "companies")));
  const holdsStore = (path: string) =>
    lstatSync(join(agentHome, path, "store.sqlite"), { throwIfNoEntry: false })?.isFile();
  return companyFolders.filter(holdsStore);
}
