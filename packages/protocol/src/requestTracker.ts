/**
 * Keeps a map of unanswered requests and turns each into a promise. `request` registers an entry
 * with its timer and then sends; an answer, a time-out or a failed send removes that entry through
 * `take`, and whichever comes first settles the promise. `rejectAll` empties the map in one go.
 * The options supply the transport, the message format and the ids, so the tracker itself knows
 * nothing of them.
 */
export interface PendingRequest<Answer, Meta> {
  requestId: string;
  meta: Meta | undefined;
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

export interface RequestTrackerOptions<Request, Envelope, Answer, Meta> {
  buildEnvelope(requestId: string, request: Request): Envelope;
  send(envelope: Envelope): void;
  /** Null for a message that is no answer. */
  parseResult(message: unknown): { requestId: string; settle(entry: PendingRequest<Answer, Meta>): void } | null;
  timeoutMs: number;
  timeoutError(expired: { requestId: string; meta: Meta | undefined }): Error;
  generateId?(): string;
  onSizeChange?(size: number): void;
}

export interface RequestTracker<Request, Answer, Meta> {
  request(request: Request, meta?: Meta): Promise<Answer>;
  /** True when the message settled a pending request. */
  handleMessage(message: unknown): boolean;
  rejectAll(error: Error): void;
  isPending(requestId: string): boolean;
  readonly size: number;
}

/** Matches answers to requests by id. Every request ends: by its answer, its time-out or `rejectAll`. */
export function createRequestTracker<Request, Envelope, Answer, Meta = undefined>(
  options: RequestTrackerOptions<Request, Envelope, Answer, Meta>,
): RequestTracker<Request, Answer, Meta> {
  const pending = new Map<string, PendingRequest<Answer, Meta> & { timer: ReturnType<typeof setTimeout> }>();

  // Removing and stopping the timer happen together, so a second caller with the same id gets
  // undefined and can't settle the request again.
  function take(requestId: string) {
    const entry = pending.get(requestId);
    if (!entry) return undefined;
    clearTimeout(entry.timer);
    pending.delete(requestId);
    options.onSizeChange?.(pending.size);
    return entry;
  }

  return {
    request(request, meta) {
      return new Promise((resolve, reject) => {
        // An id must not repeat while it is pending: `set` would replace the earlier entry, whose
        // promise would then lose its answer.
        const requestId = options.generateId?.() ?? crypto.randomUUID();
        try {
          const envelope = options.buildEnvelope(requestId, request);
          const expire = () => take(requestId)?.reject(options.timeoutError({ requestId, meta }));
          // Registered before sending, so that an answer arriving during `send` itself finds its
          // entry.
          pending.set(requestId, { requestId, meta, resolve, reject, timer: setTimeout(expire, options.timeoutMs) });
          options.onSizeChange?.(pending.size);
          options.send(envelope);
        } catch (error) {
          // Does nothing when `buildEnvelope` was what threw, as no entry exists yet.
          take(requestId);
          reject(error instanceof Error ? error : new Error(String(error)));
        }
      });
    },
    handleMessage(message) {
      const result = options.parseResult(message);
      const entry = result && take(result.requestId);
      if (!entry) return false;
      // The entry has left the map and its timer is stopped, so `settle` must resolve or reject
      // it; nothing else will.
      result.settle(entry);
      return true;
    },
    rejectAll(error) {
      for (const entry of pending.values()) {
        clearTimeout(entry.timer);
        entry.reject(error);
      }
      // Handlers of the rejected promises run later, so a request they start isn't wiped by this.
      pending.clear();
      options.onSizeChange?.(0);
    },
    isPending: (requestId) => pending.has(requestId),
    get size() {
      return pending.size;
    },
  };
}
