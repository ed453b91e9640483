import { check, type ErrorReportIdentity, keepingRecord, nonEmptyText } from "@korvane/protocol";
import {
  type Breadcrumb,
  createStackParser,
  type Event,
  getDebugImagesForResources,
  getEnvelopeEndpointWithUrlEncodedAuth,
  makeDsn,
  normalize,
  type StackParser,
} from "@sentry/core";
import { nodeStackLineParser } from "@sentry/core/server";
import { isSecretKey, maskOutgoingText } from "../logging/masking.ts";
import { causesOf } from "../logging/summarizeError.ts";
import { type DebugImage, MAX_DEBUG_IMAGES } from "./DebugImage.ts";
import { ErrorReportOutbox, type OutboxOptions } from "./ErrorReportOutbox.ts";
import { raceWithTimeout } from "./raceWithTimeout.ts";

export interface ErrorReportClientOptions extends Partial<Omit<OutboxOptions, "url">> {
  dsn: string;
  release: string;
  environment: string;
  platform: "node" | "javascript";
  tags: { process: string; component: string; session_id: string };
  /** Masked wherever it appears. */
  homeDir?: string;
}

/** What one event has of its own. */
export interface EventDetails {
  eventId?: string;
  level?: "warning" | "error" | "fatal";
  handled?: boolean;
  tags?: Record<string, string>;
  fingerprint?: string[];
  contexts?: Record<string, object>;
  extra?: Record<string, string>;
  /** In place of whoever is signed in now; null, or a record without an account id, stands for nobody. */
  sourceContext?: unknown;
  release?: string;
  environment?: string;
  debugImages?: DebugImage[];
}

const MAX_BREADCRUMBS = 100;
const MAX_TEXT_LENGTH = 20_000;
const MAX_DEPTH = 8;
const MAX_FIELDS = 200;

/** Null when the address is empty or unusable: reporting then stays off. */
export function startErrorReportClient(options: ErrorReportClientOptions): ErrorReportClient | null {
  if (!options.dsn) return null;
  try {
    return new ErrorReportClient(options);
  } catch (error) {
    const warning = `[observability] the error-report client of the ${options.tags.process} process could not be started`;
    (options.console ?? console).warn(warning, error);
    return null;
  }
}

/**
 * The error-report client of every process. It uses the service's library for formats only: the library's own
 * client takes a report off its queue before sending it, drops it on a server error, and calls that a good flush.
 */
export class ErrorReportClient {
  /** Pages and Node share one engine, and so one form of stack trace. */
  private readonly stackParser: StackParser = createStackParser(nodeStackLineParser());
  private readonly outbox: ErrorReportOutbox;
  private readonly now: () => number;
  private readonly breadcrumbs: Breadcrumb[] = [];
  private identity: ErrorReportIdentity | null = null;

  constructor(private readonly options: ErrorReportClientOptions) {
    const dsn = makeDsn(options.dsn);
    if (!dsn) throw new Error("The error-report address is not a DSN");
    this.now = options.now ?? Date.now;
    this.outbox = new ErrorReportOutbox({
      url: getEnvelopeEndpointWithUrlEncodedAuth(dsn),
      store: options.store,
      fetch: options.fetch ?? ((...request) => fetch(...request)),
      now: this.now,
      console: options.console ?? console,
    });
  }

  setIdentity(identity: ErrorReportIdentity | null): void {
    this.identity = identity;
  }

  addBreadcrumb(breadcrumb: Breadcrumb): void {
    this.breadcrumbs.push(normalize({ timestamp: this.now() / 1000, ...breadcrumb }, MAX_DEPTH, MAX_FIELDS));
    if (this.breadcrumbs.length > MAX_BREADCRUMBS) this.breadcrumbs.shift();
  }

  /** The event is in the store when this returns its id. */
  capture(error: unknown, details: EventDetails = {}): string {
    const eventId = details.eventId ?? crypto.randomUUID().replaceAll("-", "");
    const parts = [{ event_id: eventId }, { type: "event" }, this.buildEvent(eventId, error, details)];
    this.outbox.add(eventId, parts.map((part) => JSON.stringify(part)).join("\n"));
    return eventId;
  }

  /** The scripts of the error's stack to which the build gave a debug id. */
  debugImagesOf(error: unknown): DebugImage[] {
    if (!(error instanceof Error) || !error.stack) return [];
    const scripts = new Set(this.stackParser(error.stack).flatMap(({ filename }) => filename ?? []));
    return getDebugImagesForResources(this.stackParser, [...scripts])
      .filter((image) => image.type === "sourcemap")
      .slice(0, MAX_DEBUG_IMAGES);
  }

  whenAnswered(eventId: string, listener: () => void): void {
    this.outbox.whenAnswered(eventId, listener);
  }

  /** True only when every report has reached the service in time. */
  flush(timeoutMs?: number): Promise<boolean> {
    return raceWithTimeout(() => this.outbox.flush(), timeoutMs);
  }

  private buildEvent(eventId: string, error: unknown, details: EventDetails): Event {
    const { platform, release, environment, tags } = this.options;
    const { user, account } =
      details.sourceContext === undefined ? signedInAs(this.identity) : actingAs(details.sourceContext);
    const images = [...this.debugImagesOf(error), ...(details.debugImages ?? [])];
    return {
      event_id: eventId,
      timestamp: this.now() / 1000,
      platform,
      level: details.level ?? "error",
      release: details.release ?? release,
      environment: details.environment ?? environment,
      tags: { ...tags, ...details.tags },
      fingerprint: details.fingerprint,
      user,
      contexts: { account, ...this.masked(details.contexts) },
      extra: details.extra && this.masked(details.extra),
      exception: this.masked({ values: this.exceptionsOf(error, details.handled ?? true) }),
      breadcrumbs: this.masked(this.breadcrumbs),
      debug_meta: images.length > 0 ? { images } : undefined,
    };
  }

  /** The deepest cause first, as the service expects. */
  private exceptionsOf(thrown: unknown, handled: boolean) {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown));
    const causes = causesOf(error).filter((cause) => cause instanceof Error);
    return [error, ...causes].reverse().map((link) => ({
      type: link.name,
      value: link.message,
      stacktrace: { frames: this.stackParser(link.stack ?? "") },
      mechanism: link === error ? { type: "generic", handled } : { type: "chained", handled: true },
    }));
  }

  private masked<Value>(value: Value): Value {
    const json = JSON.stringify(normalize(value ?? {}, MAX_DEPTH, MAX_FIELDS), (key, field: unknown) => {
      if (typeof field !== "string") return field;
      return isSecretKey(key) ? "[redacted]" : maskOutgoingText(field, this.options.homeDir).slice(0, MAX_TEXT_LENGTH);
    });
    return JSON.parse(json);
  }
}

function signedInAs(identity: ErrorReportIdentity | null) {
  if (!identity) return {};
  const { accountId, companyId, email, name } = identity;
  return {
    user: { id: accountId, email: email || undefined, username: name || undefined },
    account: { accountId, companyId },
  };
}

function actingAs(sourceContext: unknown) {
  const account = check(keepingRecord({ accountId: nonEmptyText }), sourceContext);
  return account.ok ? { user: { id: account.value.accountId }, account: account.value } : {};
}
