import type { CheckedControlParams, ControlPage, CronExecutionStatus, CronTaskExecution } from "@korvane/protocol";
import { globContaining } from "../../ground/store/globContaining.ts";
import type { Sql } from "../../ground/store/Sql.ts";
import { storedTimeOf } from "../../ground/store/storedFields.ts";

/** One time that a task was set off. It is open until it has a `finishedAt`. */
export interface Execution extends Omit<CronTaskExecution, "durationMs"> {
  status: CronExecutionStatus;
  /** The logical turn that does its work. */
  turnId: string | null;
}

const MOST_WITHOUT_PAGING = 1_000;
const USUAL_PAGE_SIZE = 20;
/** As SQLite reads a limit. */
const ALL = -1;

const SELECT_EXECUTIONS = `SELECT id AS executionId, task_id AS taskId, trigger_source AS triggerSource, status,
  triggered_at AS triggeredAt, started_at AS startedAt, finished_at AS finishedAt, summary, error,
  session_id AS sessionId, turn_id AS turnId FROM cron_run`;

/** Not by time, which a clock that was set back would put out of order. */
const NEWEST_FIRST = "ORDER BY rowid DESC";

/** A skipped execution never starts, so the times are those at which they were set off. */
const CONDITIONS = {
  taskId: "task_id = @taskId",
  status: "status = @status",
  triggerSource: "trigger_source = @triggerSource",
  startedAfter: "triggered_at >= @startedAfter",
  startedBefore: "triggered_at <= @startedBefore",
  keyword: `(summary GLOB @keyword OR error GLOB @keyword
    OR task_id IN (SELECT id FROM cron_task WHERE state ->> 'name' GLOB @keyword))`,
};

export class ExecutionTable {
  constructor(private readonly sql: Sql) {}

  find(id: string): Execution | undefined {
    return this.#all("WHERE id = ?", id)[0];
  }

  /** Oldest first; a task has at most one. */
  open(): Execution[] {
    return this.#all("WHERE finished_at IS NULL ORDER BY rowid");
  }

  openOf(taskId: string): Execution | undefined {
    return this.open().find((execution) => execution.taskId === taskId);
  }

  /** A skipped one says nothing about how the task is doing. */
  latestOf(taskId: string): Execution | undefined {
    return this.#all(`WHERE task_id = ? AND status != 'skipped' ${NEWEST_FIRST} LIMIT 1`, taskId)[0];
  }

  /** By the clock of then, which may have been wrong: the latest of all. */
  lastPlannedRunOf(taskId: string): string | null {
    const query = "SELECT max(triggered_at) AS latest FROM cron_run WHERE task_id = ? AND trigger_source != 'manual'";
    return this.sql.first<{ latest: string | null }>(query, taskId)?.latest ?? null;
  }

  list(params: CheckedControlParams<"cronTaskExecution", "list">): ControlPage<Execution> {
    // A calendar that asks for some weeks has to show all that ran in them.
    const mostAtOnce = params.startedAfter === undefined ? MOST_WITHOUT_PAGING : ALL;
    const { page = 1, pageSize = params.page ? USUAL_PAGE_SIZE : mostAtOnce } = params;
    const conditions = Object.entries(CONDITIONS).flatMap(([name, condition]) =>
      Reflect.get(params, name) === undefined ? [] : condition,
    );
    const where = `WHERE ${conditions.join(" AND ") || "TRUE"}`;
    const values = {
      ...params,
      startedAfter: storedTimeOf(params.startedAfter),
      startedBefore: storedTimeOf(params.startedBefore),
      keyword: globContaining(params.keyword),
      pageSize,
      skipped: (page - 1) * pageSize,
    };
    const items = this.#all(`${where} ${NEWEST_FIRST} LIMIT @pageSize OFFSET @skipped`, values);
    return {
      items,
      page,
      pageSize: pageSize === ALL ? items.length : pageSize,
      total: this.sql.count(`SELECT count(*) FROM cron_run ${where}`, values),
    };
  }

  save(execution: Execution): Execution {
    this.sql.run(
      `INSERT INTO cron_run VALUES (@executionId, @taskId, @triggerSource, @status, @triggeredAt, @startedAt,
         @finishedAt, @summary, @error, @sessionId, @turnId)
       ON CONFLICT DO UPDATE SET status = @status, started_at = @startedAt, finished_at = @finishedAt,
         summary = @summary, error = @error, session_id = @sessionId, turn_id = @turnId`,
      execution,
    );
    return execution;
  }

  removeOf(taskId: string): void {
    this.sql.run("DELETE FROM cron_run WHERE task_id = ?", taskId);
  }

  #all(condition: string, ...values: unknown[]): Execution[] {
    return this.sql.all(`${SELECT_EXECUTIONS} ${condition}`, ...values);
  }
}
