import type { ServerResponse } from "node:http";

export interface Answer {
  status: number;
  headers?: Record<string, string>;
  /** A function gets the response once its head has gone out, and ends it when it likes. */
  body?: string | Uint8Array | ((response: ServerResponse) => void);
}

/** Thrown by a route; answered as `{"error": message}`. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

export const OK: Answer = {
  status: 200,
  headers: { "Content-Type": "application/json" },
  body: JSON.stringify({ ok: true }),
};
export const NO_CONTENT: Answer = { status: 204 };
export const NOT_FOUND: Answer = { status: 404, headers: { "Content-Type": "text/plain" }, body: "Not found" };

export function json(value: unknown, status = 200): Answer {
  return { ...OK, status, body: JSON.stringify(value) };
}

export function withHeaders(answer: Answer, headers: Record<string, string>): Answer {
  return { ...answer, headers: { ...answer.headers, ...headers } };
}

/** `name` as in "pages handler not ready". */
export function requireHandler<Handler>(handler: Handler | undefined, name: string): Handler {
  if (!handler) throw new Refusal(503, `${name} handler not ready`);
  return handler;
}

export function sendAnswer(response: ServerResponse, { status, headers = {}, body }: Answer): void {
  response.statusCode = status;
  // A browser's disk outlives it, and many answers hold a secret.
  response.setHeader("Cache-Control", "no-store");
  // The agent also reads and works what stands in a page's frames.
  response.setHeader("X-Frame-Options", "DENY");
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  if (typeof body === "function") {
    response.flushHeaders();
    body(response);
  } else response.end(body);
}
