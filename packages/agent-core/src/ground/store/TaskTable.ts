import type { CronSessionPolicy, CronTaskRequestTemplate, CronTaskStatus } from "@korvane/protocol";
import type { CompanyStore } from "./CompanyStore.ts";
import type { Leave } from "./Session.ts";

export interface Task {
  id: string;
  name: string;
  agentId: string;
  /** Null: it runs only when asked. */
  cron: string | null;
  status: CronTaskStatus;
  requestTemplate: CronTaskRequestTemplate;
  sessionPolicy: CronSessionPolicy;
  boundSessionId: string | null;
  modelRef: string;
  /** For when the catalog no longer knows the model. */
  modelDisplayName?: string;
  /**
   * Stored, so that a time that passes while the agent is off is known to have been missed. A task from a backup comes
   * without: its times since then may have had their runs.
   */
  next?: { at: number; plannedAt: number; timeZone: string } | null;
  /** The times that this execution is for, as the user's clock shows them. It may start much later. */
  due?: { executionId: string; since: number; times: string };
  createdAt: string;
  updatedAt: string;
  /** What the user has allowed all runs to do, while the task's words stay the same. */
  leaves?: Leave[];
  /** It came with a backup, and nobody has saved it here: its words are those of whoever made that. */
  isImported?: boolean;
}

export class TaskTable {
  constructor(private readonly store: CompanyStore) {}

  find(id: string): Task | undefined {
    return this.#all("WHERE id = ?", id)[0];
  }

  newestFirst(): Task[] {
    return this.#all("ORDER BY rowid DESC");
  }

  save(task: Task): Task {
    const query = "INSERT INTO cron_task VALUES (?, ?) ON CONFLICT DO UPDATE SET state = excluded.state";
    this.store.sql.run(query, task.id, this.store.folder.toStoredJson(task));
    return task;
  }

  remove(id: string): void {
    this.store.sql.run("DELETE FROM cron_task WHERE id = ?", id);
  }

  #all(condition: string, ...values: unknown[]): Task[] {
    const rows = this.store.sql.all<{ state: string }>(`SELECT state FROM cron_task ${condition}`, ...values);
    return rows.map(({ state }) => this.store.folder.fromStoredJson(state) as Task);
  }
}
