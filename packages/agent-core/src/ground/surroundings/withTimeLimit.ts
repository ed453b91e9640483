/**
 * Aborts with the first of the signals, or with a "TimeoutError". Use it instead of `AbortSignal.timeout` inside
 * `AbortSignal.any`: Node.js holds that one weakly, and after a garbage collection it never fires.
 */
export function withTimeLimit(limitMs: number, ...signals: AbortSignal[]): AbortSignal {
  const limit = new AbortController();
  setTimeout(() => limit.abort(new DOMException("No answer came in time", "TimeoutError")), limitMs).unref();
  return AbortSignal.any([limit.signal, ...signals]);
}
