import { randomBytes } from "node:crypto";
import type { BrowserConsoleLogEntry } from "#shared/browser-mode/BrowserConsoleLogEntry.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { serializeLogDetails } from "#shared/logging/serializeLogDetails.ts";
import { normalizeBrowserLogMessage } from "./normalizeBrowserLogMessage.ts";
import { sanitizeBrowserLogDetails } from "./sanitizeBrowserLogDetails.ts";

export type LogBrowserMode = (level: BrowserConsoleLogEntry["level"], message: string, details?: unknown) => void;

const MAX_ENTRIES = 2000;

/** The store browsers' diagnostics in full, kept in memory for the traffic monitor. */
export class BrowserConsoleLog {
  private readonly entries: BrowserConsoleLogEntry[] = [];
  private readonly listeners = new ListenerSet<[BrowserConsoleLogEntry]>();

  constructor(
    private readonly captureError: (error: Error) => void,
    private readonly now: () => number = Date.now,
  ) {}

  readonly logBrowserMode: LogBrowserMode = (level, message, details) => {
    const timestamp = this.now();
    const id = `browser-mode-console-log:${timestamp}:${randomBytes(6).toString("hex")}`;
    const entry = { id, timestamp, level, message, details: serializeLogDetails(details) };
    this.entries.push(entry);
    if (this.entries.length > MAX_ENTRIES) this.entries.shift();
    this.listeners.emit(entry);
    if (level !== "error" || !(details instanceof Error)) return;
    // The caller is in the middle of a failure already; one of the report is of no use to it.
    Promise.resolve(details)
      .then(this.captureError)
      .catch(() => {});
  };

  getBrowserConsoleLog(): BrowserConsoleLogEntry[] {
    return structuredClone(this.entries);
  }

  subscribeBrowserConsoleLog(listener: (entry: BrowserConsoleLogEntry) => void): () => void {
    return this.listeners.add((entry) => listener(structuredClone(entry)));
  }

  /** The main log may leave the machine, so it gets each entry without what names a store, a page or a path. */
  mirrorInto(log: Logger): () => void {
    return this.listeners.add(({ level, message, details }) => {
      const allowed = sanitizeBrowserLogDetails(details);
      const rest = Object.keys(allowed).length > 0 ? [allowed] : [];
      log[level === "log" ? "info" : level](`[browser-mode] ${normalizeBrowserLogMessage(message)}`, ...rest);
    });
  }
}
