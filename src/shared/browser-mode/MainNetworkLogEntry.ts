/** One request to the browser-management service, without anything that names a store, a company or a person. */
export interface MainNetworkLogEntry {
  id: string;
  startedAt: number;
  method: string;
  hostname: string;
  path: string;
  query: string;
  /** The operation's name. */
  initiator: string;
  requestHeaders: Record<string, string>;
  requestSize: number | null;
  requestBody: null;
  status: number | null;
  durationMs: number | null;
  size: number | null;
  /** Null while the request is under way. */
  outcome: "success" | "http_error" | "network_error" | "timeout" | null;
  error: string | null;
  errorCode: string | null;
  errorName: string | null;
  responseHeaders: Record<string, string>;
  responseBody: null;
}
