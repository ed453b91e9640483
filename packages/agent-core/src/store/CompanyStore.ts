/*
 * Opens the store's and the checkpoints' SQLite files in the company's folder on construction, and
 * holds both until `close` or `abandon`, after which the instance is of no further use.
 */
import { join } from "node:path";
import { closeDatabase } from "@korvane/db";
import { type AgentDatabases, closeAgentDatabases, openAgentDatabases } from "./agentDatabases.ts";
import type { CompanyFolder } from "./CompanyFolder.ts";

/** Everything that is kept for one account in one company. */
export class CompanyStore {
  readonly #databases: AgentDatabases;

  constructor(readonly folder: CompanyFolder) {
    this.#databases = openAgentDatabases(join(folder.path, "store.sqlite"), join(folder.path, "checkpoints.sqlite"));
  }

  close(): void {
    closeAgentDatabases(this.#databases);
  }

  abandon(): void {
    closeDatabase(this.#databases.store);
    closeDatabase(this.#databases.checkpoints);
  }
}
