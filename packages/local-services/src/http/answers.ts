/**
 * Describes a response as plain data, so that handlers return or throw and the listener does the
 * writing. The helpers build the usual kinds, and `answerForError` turns whatever was thrown into
 * one.
 */
export interface Answer {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

/** Thrown by a handler; answered as `{"error":"CODE","message":"text"}`. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

export const NO_CONTENT: Answer = { status: 204 };

export function json(value: unknown, status = 200): Answer {
  return { status, headers: { "content-type": "application/json; charset=utf-8" }, body: JSON.stringify(value) };
}

export function bytes(body: string | Uint8Array, contentType: string): Answer {
  return { status: 200, headers: { "content-type": contentType }, body };
}

/**
 * Only a `Refusal` picks its own status; anything else becomes a 500 with its text.
 */
export function answerForError(error: unknown): Answer {
  if (error instanceof Refusal) return json({ error: error.code, message: error.message }, error.status);
  return json({ error: "INTERNAL_ERROR", message: String(error) }, 500);
}
