import type { BrowserConsoleLogEntry } from "#shared/browser-mode/BrowserConsoleLogEntry.ts";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorName } from "#shared/errorName.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";

/** The browser log of one launch: every entry says which launch it is about. */
export type RuntimeLog = (level: BrowserConsoleLogEntry["level"], message: string, details?: object) => void;

export function logWith(log: LogBrowserMode | RuntimeLog, fields: object): RuntimeLog {
  return (level, message, details) => log(level, message, { ...fields, ...details });
}

export function failureFields(error: unknown) {
  return { errorCode: browserModeErrorCode(error), errorName: errorName(error) };
}
