import type { Logger, LogLevel } from "./Logger.ts";

export interface RecordedLine {
  level: LogLevel;
  message: string;
  details: unknown[];
}

export function createRecordingLogger(): Logger & { lines: RecordedLine[] } {
  const lines: RecordedLine[] = [];
  const at =
    (level: LogLevel) =>
    (message: string, ...details: unknown[]) =>
      void lines.push({ level, message, details });
  return { lines, error: at("error"), warn: at("warn"), info: at("info"), debug: at("debug") };
}
