import type { CronTriggerSource } from "@korvane/protocol";
import type { Task, TaskTable } from "../../ground/store/TaskTable.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { CronSchedule } from "./CronSchedule.ts";
import type { TaskRunner } from "./TaskRunner.ts";
import { TimeZone } from "./TimeZone.ts";

/** A timer stands still while the computer sleeps and knows nothing of the clock being set, so none is longer. */
const LONGEST_WAIT_MS = 30_000;
/** Later than this, the computer has slept. */
const STILL_ON_TIME_MS = 60_000;
/** A plan made this far from what else is known comes from a wrong clock. Nearer ones stay, so that nothing runs twice. */
const CLOCK_CORRECTION_MS = 3 * 3_600_000;
/** A run that makes up for more hears only of the first, and until when it is. */
const MOST_TIMES_NAMED = 10;

/** Sets off each task at its time. However many times were missed, they give one execution. */
export class Scheduler {
  readonly #loadedAt: number;
  #timer: NodeJS.Timeout | undefined;
  #zone: { name: string | undefined; zone: TimeZone } | undefined;

  constructor(
    private readonly services: FeatureServices,
    private readonly tasks: TaskTable,
    private readonly runner: TaskRunner,
  ) {
    this.#loadedAt = services.surroundings.now();
    services.life.addEventListener("abort", () => clearTimeout(this.#timer));
  }

  get zone(): TimeZone {
    const name = this.services.store.preferences.read().timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
    if (this.#zone?.name !== name) this.#zone = { name, zone: new TimeZone(name) };
    return this.#zone.zone;
  }

  start(): void {
    this.services.store.preferences.onDidChange(() => this.look());
    // What was missed runs once the context is ready, and doesn't hold that up.
    this.lookSoon();
  }

  /** The task with its next time from now on. */
  planned<Planned extends Pick<Task, "cron" | "status">>(task: Planned): Planned & Pick<Task, "next"> {
    if (task.cron === null || task.status === "disabled") return { ...task, next: null };
    const { zone } = this;
    const plannedAt = this.services.surroundings.now();
    const at = new CronSchedule(task.cron).nextAfter(plannedAt, zone);
    return { ...task, next: at === null ? null : { at, plannedAt, timeZone: zone.name } };
  }

  /** A task's time has changed. */
  lookSoon(): void {
    this.#lookIn(0);
  }

  /** Sets off what is due and starts what is queued. What can't be stored, as on a full disk, stays due. */
  look(): void {
    if (this.services.life.aborted) return;
    this.#lookIn(LONGEST_WAIT_MS);
    this.#attempt(() => {
      // Node.js keeps the zone of its start, also on a journey. Whenever this variable is let go, it asks the system again,
      // which the dates that the model hears need, too.
      if (process.env.TZ === undefined) delete process.env.TZ;
      const { surroundings } = this.services;
      const now = surroundings.now();
      let soonest = now + LONGEST_WAIT_MS;
      for (const task of this.tasks.newestFirst().reverse()) {
        // By itself, so that a faulty one holds up no other.
        this.#attempt(() => {
          soonest = Math.min(soonest, this.#lookAt(task, now) ?? soonest);
        });
      }
      this.runner.startQueued();
      this.#lookIn(soonest - surroundings.now());
    });
  }

  #attempt(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.services.log.failure("scheduled tasks have to wait", error);
    }
  }

  /** Gives the task's next time. */
  #lookAt(stored: Task, now: number): number | undefined {
    const task = this.#broughtHere(stored, now);
    if (task.next === undefined) {
      this.runner.cancelQueued(task.id);
      return this.tasks.save(this.planned(task)).next?.at;
    }
    const { cron, next, due } = task;
    if (!cron || !next) return undefined;
    if (this.#isFromWrongClock(task, now)) return this.tasks.save(this.planned(task)).next?.at;
    if (next.at > now) return next.at;
    const source = this.#sourceOf(next.at, now);
    this.runner.dropUnanswerable(task.id);
    // Together, so that a crash neither loses this time nor runs it twice.
    return this.services.store.atomically(() => {
      const { executionId, status } = this.runner.enqueue(task, source);
      const planned = this.planned(task);
      if (status !== "queued") return this.tasks.save(planned).next?.at;
      // It may have been queued before, and is for those times, too.
      const since = due?.executionId === executionId ? due.since : next.at;
      const times = this.#timesInWords(cron, since, now);
      return this.tasks.save({ ...planned, due: { executionId, since, times } }).next?.at;
    });
  }

  /** From `since`, which is one of them, until now. */
  #timesInWords(cron: string, since: number, now: number): string {
    const { zone } = this;
    const times = new CronSchedule(cron).timesFrom(since, zone, MOST_TIMES_NAMED + 1).filter((time) => time <= now);
    const named = times.slice(0, MOST_TIMES_NAMED).map((time) => zone.describeWithWeekday(time));
    return named.join(", ") + (times.length > named.length ? ` and so on until ${zone.describeWithWeekday(now)}` : "");
  }

  /** Comes before the question of what is due: at eight in Berlin it isn't eight in New York. */
  #broughtHere(task: Task, now: number): Task {
    const { cron, next } = task;
    const { zone } = this;
    if (!cron || !next || next.timeZone === zone.name) return task;
    const at = new CronSchedule(cron).nextElsewhere(next.at, new TimeZone(next.timeZone), zone, now);
    return this.tasks.save({ ...task, next: { ...next, at, timeZone: zone.name } });
  }

  /** A plan from the future, or one that is older than the task or than its latest planned run, after which it was made. */
  #isFromWrongClock({ id, next, createdAt }: Task, now: number): boolean {
    if (!next) return false;
    if (next.plannedAt - now > CLOCK_CORRECTION_MS) return true;
    // The first time after an old plan that is still to come is also the first from now on.
    if (next.at > now) return false;
    const latest = Math.max(Date.parse(createdAt), this.runner.lastPlannedRunOf(id));
    return next.plannedAt < latest - CLOCK_CORRECTION_MS && latest <= now;
  }

  #sourceOf(dueAt: number, now: number): CronTriggerSource {
    if (dueAt < this.#loadedAt) return "recovery";
    return now - dueAt > STILL_ON_TIME_MS ? "wake_compensation" : "schedule";
  }

  #lookIn(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.look(), Math.max(delayMs, 0));
  }
}
