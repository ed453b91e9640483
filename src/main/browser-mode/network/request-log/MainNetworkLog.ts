import type { MainNetworkLogEntry } from "#shared/browser-mode/MainNetworkLogEntry.ts";
import { operationNameOf } from "#shared/browser-mode/operationNames.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import { redactPath, redactQuery, redactRequestHeaders, redactResponseHeaders } from "./redaction.ts";
import { describeRequestFailure, fitForLog, type RequestFailure } from "./requestFailures.ts";

interface StartedRequest {
  method: string;
  url: string;
  initiator: string;
  requestHeaders: Record<string, string>;
  requestSize: number | null;
}

interface Answer {
  status: number;
  size?: number;
  responseHeaders: Record<string, string>;
  endedAt?: number;
}

/** The latest requests to the browser-management service, for the traffic monitor. Redacted before they are kept. */
export class MainNetworkLog {
  /** By id, the oldest first. */
  private readonly entries = new Map<string, MainNetworkLogEntry>();
  private readonly listeners = new ListenerSet<[MainNetworkLogEntry]>();
  private readonly limit: number;
  private readonly now: () => number;
  private sequence = 0;

  constructor({ limit = 2000, now = Date.now } = {}) {
    this.limit = limit;
    this.now = now;
  }

  start({ method, url, initiator, requestHeaders, requestSize }: StartedRequest): MainNetworkLogEntry {
    const address = parseUrl(url);
    const startedAt = this.now();
    const entry: MainNetworkLogEntry = {
      id: `main-network:${startedAt}:${this.sequence++}`,
      startedAt,
      method,
      hostname: address?.hostname ?? "",
      path: address ? redactPath(address.pathname) : "",
      query: address ? redactQuery(address.searchParams) : "",
      initiator: operationNameOf(initiator),
      requestHeaders: redactRequestHeaders(requestHeaders),
      requestSize,
      requestBody: null,
      status: null,
      durationMs: null,
      size: null,
      outcome: null,
      error: null,
      errorCode: null,
      errorName: null,
      responseHeaders: {},
      responseBody: null,
    };
    this.entries.set(entry.id, entry);
    const [oldest = ""] = this.entries.keys();
    if (this.entries.size > this.limit) this.entries.delete(oldest);
    this.listeners.emit(entry);
    return structuredClone(entry);
  }

  complete(id: string, { status, size, responseHeaders, endedAt }: Answer): void {
    this.end(id, endedAt, {
      status,
      size: size ?? null,
      outcome: status >= 400 ? "http_error" : "success",
      error: status >= 400 ? `HTTP ${status}` : null,
      responseHeaders: redactResponseHeaders(responseHeaders),
    });
  }

  fail(id: string, { endedAt, ...given }: RequestFailure & { endedAt?: number }): void {
    const failure = fitForLog(given);
    this.end(id, endedAt, {
      outcome: failure.timedOut ? "timeout" : "network_error",
      error: describeRequestFailure(failure),
      errorCode: failure.errorCode,
      errorName: failure.errorName,
    });
  }

  /** The newest first. */
  snapshot(): MainNetworkLogEntry[] {
    return structuredClone([...this.entries.values()].reverse());
  }

  /** Tells of every new and every changed entry. */
  subscribe(listener: (entry: MainNetworkLogEntry) => void): () => void {
    return this.listeners.add((entry) => listener(structuredClone(entry)));
  }

  private end(id: string, endedAt: number | undefined, result: Partial<MainNetworkLogEntry>): void {
    const entry = this.entries.get(id);
    if (!entry) return;
    Object.assign(entry, result, { durationMs: Math.max(0, (endedAt ?? this.now()) - entry.startedAt) });
    this.listeners.emit(entry);
  }
}
