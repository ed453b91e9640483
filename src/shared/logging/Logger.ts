export type LogLevel = "error" | "warn" | "info" | "debug";

/** A message begins with its area in brackets: "[auth] …". In pages and helper processes `console` is one. */
export type Logger = Record<LogLevel, (message: string, ...details: unknown[]) => void>;
