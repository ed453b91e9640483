/*
 * Stores batch install jobs as table rows, with each job's items written as JSON and parsed again
 * on reading. A job is added once, then saved under the same id as its state and items change. Its
 * counts aren't stored but worked out from the items when a status is asked for.
 */
import type { BatchInstallStatus } from "@korvane/protocol";
import type { Sql } from "../../ground/store/Sql.ts";

const KEPT_JOBS = 20;

export type JobItem = BatchInstallStatus["items"][number];

export interface InstallJob {
  id: string;
  state: "queued" | "running" | "completed";
  items: JobItem[];
}

/** The last batch installs. They are stored, so that a page learns how one ended even after a crash. */
export class InstallJobs {
  constructor(private readonly sql: Sql) {}

  add({ id, state, items }: InstallJob): void {
    this.sql.run("INSERT INTO board_install_job VALUES (?, ?, ?)", id, state, JSON.stringify(items));
    // Trims by insertion order, whatever state the older jobs are in. After an insert at rowid 57
    // the bound is 37, so 38 to 57 stay; at rowid 5 it is -15, and nothing goes.
    this.sql.run("DELETE FROM board_install_job WHERE rowid <= last_insert_rowid() - ?", KEPT_JOBS);
  }

  save({ id, state, items }: InstallJob): void {
    this.sql.run("UPDATE board_install_job SET state = ?, items = ? WHERE id = ?", state, JSON.stringify(items), id);
  }

  statusOf(id: string): BatchInstallStatus | undefined {
    const [job] = this.#select("SELECT * FROM board_install_job WHERE id = ?", id);
    if (!job) return undefined;
    const { state, items } = job;
    const countOf = (wanted: string) => items.filter((item) => item.state === wanted).length;
    const [succeeded, failed] = [countOf("succeeded"), countOf("failed")];
    // `completed` counts failures too: of 5 items with 2 succeeded and 1 failed, 3 are completed.
    return { jobId: id, state, total: items.length, completed: succeeded + failed, succeeded, failed, items };
  }

  /** Completes the jobs that were cut off: what they hadn't installed has failed. */
  settleUnfinished(): void {
    for (const { id, items } of this.#select("SELECT * FROM board_install_job WHERE state <> 'completed'")) {
      const settled = items.map((item) =>
        item.state === "succeeded" || item.state === "failed"
          ? item
          : { ...item, state: "failed", error: { code: "BOARD_INSTALL_CANCELLED" } },
      );
      this.save({ id, state: "completed", items: settled });
    }
  }

  #select(query: string, ...values: string[]): InstallJob[] {
    const rows = this.sql.all<Omit<InstallJob, "items"> & { items: string }>(query, ...values);
    return rows.map((row) => ({ ...row, items: JSON.parse(row.items) }));
  }
}
