import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";

/** Ids, counts and states. Never chat text, tokens or secrets. */
export type LogFields = Record<string, string | number | boolean | null | undefined>;

/** JSON lines in the folder's "logs", one file an hour. */
export class AgentLog {
  constructor(
    private readonly folder: string,
    private readonly now: () => number,
  ) {}

  within(folder: string): AgentLog {
    return new AgentLog(folder, this.now);
  }

  info(message: string, fields: LogFields = {}): void {
    this.#write("info", message, fields);
  }

  warn(message: string, fields: LogFields = {}): void {
    this.#write("warn", message, fields);
  }

  failure(message: string, error: unknown): void {
    this.#write("error", message, { error: error instanceof Error ? error.stack : String(error) });
  }

  #write(level: string, msg: string, fields: LogFields): void {
    const time = new Date(this.now());
    const hour = [time.getFullYear(), time.getMonth() + 1, time.getDate(), time.getHours()]
      .map((number) => String(number).padStart(2, "0"))
      .join("-");
    try {
      const logs = join(this.folder, "logs");
      mkdirSync(logs, { recursive: true });
      appendFileSync(join(logs, `korvane-${hour}.log`), `${JSON.stringify({ time, level, msg, ...fields })}\n`);
    } catch {
      // A full disk must not turn a log line into a failed request.
    }
  }
}
