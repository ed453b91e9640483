import type { Identity } from "../state.ts";
import type { Fault } from "./Faults.ts";
import { matchPattern } from "./routing.ts";
import type { ServiceRequest } from "./ServiceRequest.ts";

export interface RecordedCall {
  n: number;
  at: string;
  service: string;
  method: string;
  path: string;
  query: Record<string, unknown>;
  headers: Record<string, unknown>;
  account: string | null;
  company: string | null;
  body: unknown;
  /** Null until the call is carried out or refused, which a fault may keep from happening. */
  status: number | null;
  fault: Fault | null;
}

export interface CallFilter {
  /** Only calls with a higher `n`. */
  after?: number;
  service?: string;
  /** May hold `*`. */
  path?: string;
}

const KEPT_CALLS = 5000;
// Only at the top of a body: inside log entries and reports, tests look at what the application itself has masked.
const SECRET_NAME = /^(authorization|cookie|sessionId|code_verifier)$|(token|secret|[-_]key)$/i;

/** The latest calls, in the order of their arrival. */
export class CallRecord {
  private calls: RecordedCall[] = [];
  private count = 0;
  private readonly waiters = new Set<() => void>();

  add(request: ServiceRequest, facts: { at: string; service: string; caller?: Identity; fault?: Fault }): RecordedCall {
    const { body } = request;
    const call: RecordedCall = {
      n: ++this.count,
      at: facts.at,
      service: facts.service,
      method: request.method,
      path: request.url.pathname,
      query: masked(Object.fromEntries(request.url.searchParams)),
      headers: masked(request.headers),
      account: facts.caller?.account ?? null,
      company: facts.caller?.company ?? null,
      body: body && typeof body === "object" && !Array.isArray(body) ? masked(body) : body,
      status: null,
      fault: facts.fault ?? null,
    };
    this.calls.push(call);
    if (this.calls.length > KEPT_CALLS) this.calls.shift();
    for (const waiter of this.waiters) waiter();
    return call;
  }

  list({ after = 0, service, path = "*" }: CallFilter = {}): RecordedCall[] {
    return this.calls.filter(
      (call) => call.n > after && call.service === (service ?? call.service) && matchPattern(path, call.path),
    );
  }

  /** The matching calls, once there are so many. */
  wait({ count = 1, timeout = 15_000, ...filter }: CallFilter & { count?: number; timeout?: number }) {
    return new Promise<RecordedCall[]>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.waiters.delete(look);
        reject(new Error(`${this.list(filter).length} of ${count} calls arrived for ${JSON.stringify(filter)}`));
      }, timeout).unref();
      const look = () => {
        const calls = this.list(filter);
        if (calls.length < count) return;
        clearTimeout(timer);
        this.waiters.delete(look);
        resolve(calls);
      };
      this.waiters.add(look);
      look();
    });
  }

  clear(): void {
    this.calls = [];
  }
}

function masked(fields: object): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, SECRET_NAME.test(name) ? "[REDACTED]" : value]),
  );
}
