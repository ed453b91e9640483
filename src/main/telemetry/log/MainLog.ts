/*
 * Each call to the log is composed into one message, offered to the subscribers, appended to the
 * file as a JSON line and then echoed. Context and profile are shared state, read anew for every
 * line, so a change shows from the next line on. Debug calls skip all but the echo.
 */
import { randomUUID } from "node:crypto";
import { arch, platform, release } from "node:os";
import type { AppContext } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger, LogLevel } from "#shared/logging/Logger.ts";
import { serializeLogDetails } from "#shared/logging/serializeLogDetails.ts";
import { appendToLogFile } from "./logFile.ts";

/** "preload" is the bridge. */
export type LogSource = "main" | "renderer" | "preload";

export interface LogProfile {
  displayName?: string | null;
  email?: string | null;
  phone?: string | null;
}

/**
 * What subscribers get: the line without time, versions, session and user.
 */
export interface LogEntry {
  level: LogLevel;
  source: LogSource;
  message: string;
  stack?: string;
}

export interface LogLine extends LogEntry {
  timestamp: string;
  appVersion: string;
  runtimeVersion: string;
  os: { platform: string; arch: string; release: string };
  sessionId: string;
  user?: AppContext & LogProfile;
}

export interface MainLogOptions {
  /** Asked for each line, since the first lines come before the profile is chosen. */
  path: () => string;
  appVersion: string;
  runtimeVersion: string;
  /** Gets every call, debug lines too; the console, in development. */
  echo?: Logger;
  now?: () => number;
}

/** The application's log file: one JSON object a line, on disk when the call returns. Never throws. */
export class MainLog implements Logger {
  readonly sessionId: string = randomUUID();
  /**
   * The writers are closures, so they also work when passed on without the log object. They read
   * the options only when called.
   */
  readonly error = this.writer("error", "main");
  readonly warn = this.writer("warn", "main");
  readonly info = this.writer("info", "main");
  readonly debug = this.writer("debug", "main");
  private readonly os = { platform: platform(), arch: arch(), release: release() };
  private readonly hooks = new ListenerSet<[LogEntry]>();
  private context: AppContext | null = null;
  private profile: LogProfile | null = null;

  constructor(private readonly options: MainLogOptions) {}

  path(): string {
    return this.options.path();
  }

  scope(source: LogSource): Logger {
    const at = (level: LogLevel) => this.writer(level, source);
    return { error: at("error"), warn: at("warn"), info: at("info"), debug: at("debug") };
  }

  subscribeLogLines(hook: (entry: LogEntry) => void): () => void {
    return this.hooks.add(hook);
  }

  setLogContext(context: AppContext | null): void {
    // A profile belongs to one account, so another account or a sign-out drops it. Going from no
    // context to the first one keeps it, as the profile may be set earlier, and so does a change
    // of company within the account.
    if (this.context && this.context.accountId !== context?.accountId) this.profile = null;
    this.context = context;
  }

  setLogProfile(profile: LogProfile | null): void {
    this.profile = profile;
  }

  private writer(level: LogLevel, source: LogSource): Logger[LogLevel] {
    return (...items) => {
      try {
        // Composing stands inside the try too, since reading or serializing a caller's items can
        // throw.
        if (level !== "debug") this.write({ level, source, ...composeMessage(items) });
      } catch {
        // A full disk must not turn the line about one failure into another.
      }
      // Outside the try, so the echo gets the original items even when the file write failed.
      this.options.echo?.[level](...items);
    };
  }

  private write(entry: LogEntry): void {
    const { appVersion, runtimeVersion, now = Date.now } = this.options;
    const line: LogLine = {
      timestamp: new Date(now()).toISOString(),
      ...entry,
      appVersion: appVersion || "unknown",
      runtimeVersion: runtimeVersion || "unknown",
      os: this.os,
      sessionId: this.sessionId,
      user: this.user(),
    };
    // Subscribers come before the append, so they have the line even if the disk refuses it.
    this.hooks.emit(entry);
    appendToLogFile(this.path(), `${JSON.stringify(line)}\n`);
  }

  private user(): LogLine["user"] {
    // JSON.stringify omits undefined fields, so a line without a context has no "user" at all.
    // Empty profile texts become undefined below for the same result.
    if (!this.context) return undefined;
    return {
      accountId: this.context.accountId,
      companyId: this.context.companyId,
      displayName: this.profile?.displayName || undefined,
      email: this.profile?.email || undefined,
      phone: this.profile?.phone || undefined,
    };
  }
}

function composeMessage(items: unknown[]): { message: string; stack?: string } {
  // Only the first error gives its stack to the line. A second one is written among the details as
  // JSON.
  const error = items.find(isErrorLike);
  // The error's message moves to the end: ("failed:", error, 3) gives "failed: 3 refused" if the
  // error says "refused". Without an error the last piece is undefined and is filtered out below.
  const pieces = [...items.filter((item) => item !== error), error?.message];
  const message = pieces.map(textOf).filter(Boolean).join(" ");
  return typeof error?.stack === "string" ? { message, stack: error.stack } : { message };
}

function isErrorLike(item: unknown): item is { message?: unknown; stack?: unknown } {
  // Objects with a "stack" count as well, because an error that crossed a process or realm
  // boundary may fail instanceof.
  return item instanceof Error || (typeof item === "object" && item !== null && "stack" in item);
}

function textOf(item: unknown): string | undefined {
  // Strings go in as they are, since JSON would put quotes around them.
  if (typeof item === "string") return item;
  try {
    // Plain JSON would write an error among the details as "{}".
    return JSON.stringify(item, (_key, field) => (field instanceof Error ? serializeLogDetails(field) : field));
  } catch {
    // Reached when plain JSON throws, as it does for circular objects and bigints: 5n ends up as
    // "5" in quotes.
    return JSON.stringify(serializeLogDetails(item));
  }
}
