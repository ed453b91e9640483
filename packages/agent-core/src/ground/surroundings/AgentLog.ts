import { appendFileSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";

/** Ids, counts and states. Never chat text, tokens or secrets. */
export type LogFields = Record<string, string | number | boolean | null | undefined>;

const MONTH_MS = 30 * 24 * 3_600_000;

/** JSON lines in the folder's "logs", one file an hour. Each goes after a month. */
export class AgentLog {
  #lastName = "";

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
    const name = fileNameAt(time);
    try {
      const logs = join(this.folder, "logs");
      mkdirSync(logs, { recursive: true });
      appendFileSync(join(logs, name), `${JSON.stringify({ time, level, msg, ...fields })}\n`);
      if (name === this.#lastName) return;
      this.#lastName = name;
      const oldest = fileNameAt(new Date(time.getTime() - MONTH_MS));
      for (const file of readdirSync(logs))
        if (/^korvane-[\d-]+\.log$/.test(file) && file < oldest) rmSync(join(logs, file));
    } catch {
      // A full disk must not turn a log line into a failed request.
    }
  }
}

/** The names are in the order of their times. */
function fileNameAt(time: Date): string {
  const hour = [time.getFullYear(), time.getMonth() + 1, time.getDate(), time.getHours()];
  return `korvane-${hour.map((number) => String(number).padStart(2, "0")).join("-")}.log`;
}
