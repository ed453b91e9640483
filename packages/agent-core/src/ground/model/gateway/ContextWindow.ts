import { isPlainObject } from "@korvane/protocol";
import type { Reading } from "../TurnModel.ts";

/** In tokens: most services take more, and a longer request is slow and dear. */
const USUAL_WINDOW = 100_000;
const USUAL_TOKENS_PER_BYTE = 0.28;
/** No text has fewer. A service that counts less has left out what it still knew. */
const LEAST_TOKENS_PER_BYTE = 0.1;
const WINDOW_FIELDS = ["context_length", "max_context_length", "context_window", "max_model_len", "n_ctx"];

interface Counted {
  bytes: number;
  tokens: number;
}

/** How much one model reads at once: what its service names, or what it has shown by a refusal or by its own count. */
export class ContextWindow {
  #limit = USUAL_WINDOW;
  #knownFrom: Reading["limitKnownFrom"] = "nothing";
  #listed = 0;
  readonly #counted = new Map<string, Counted>();
  /** Since which request a session's count stands still, and for how many. */
  readonly #still = new Map<string, Counted & { requests: number }>();
  readonly #refused = new Map<string, number>();

  reading(session: string, bytes: number): Reading {
    const refused = this.#refused.get(session) ?? Number.POSITIVE_INFINITY;
    const known = { limit: this.#limit, limitKnownFrom: this.#knownFrom };
    return {
      tokens: this.#tokensOf(session, bytes),
      ...(refused < this.#limit ? { limit: refused, limitKnownFrom: "a refusal" } : known),
    };
  }

  /** A server may be started anew with another window. */
  noteListed(tokens: number): void {
    if (tokens !== this.#listed) [this.#limit, this.#knownFrom] = [tokens, "its service"];
    this.#listed = tokens;
  }

  /** For its length, it seems. That is known, and holds for other sessions too, once a shorter request is taken. */
  noteRefusal(session: string, bytes: number): void {
    this.#refused.set(session, this.#tokensOf(session, bytes));
  }

  /** It wasn't the length. */
  forgetRefusal(session: string): void {
    this.#refused.delete(session);
  }

  noteTaken(session: string, bytes: number): void {
    const refused = this.#refused.get(session);
    this.#refused.delete(session);
    if (refused && this.#tokensOf(session, bytes) < refused) this.#lower(refused, "a refusal");
  }

  /** `tokens` are those that the service says it has read of a session's request. */
  noteCount(session: string, bytes: number, tokens: number): void {
    if (tokens < bytes * LEAST_TOKENS_PER_BYTE) return;
    const before = this.#counted.get(session);
    this.#counted.set(session, { bytes, tokens });

    // Some servers drop the beginning without a word. Then the requests grow, and their count doesn't.
    const still = this.#still.get(session);
    const growth = still ? ((bytes - still.bytes) * still.tokens) / still.bytes : 0;
    if (!still || bytes <= (before?.bytes ?? 0) || tokens - still.tokens > growth / 4) {
      this.#still.set(session, { bytes, tokens, requests: 0 });
    } else if (++still.requests >= 3 && growth > still.tokens / 10)
      this.#lower(still.tokens, "a count that stood still");
  }

  #lower(tokens: number, knownFrom: Reading["limitKnownFrom"]): void {
    if (tokens < this.#limit) [this.#limit, this.#knownFrom] = [tokens, knownFrom];
  }

  #tokensOf(session: string, bytes: number): number {
    const counted = this.#counted.get(session);
    return Math.round(bytes * (counted ? counted.tokens / counted.bytes : USUAL_TOKENS_PER_BYTE));
  }
}

/** Undefined when the entry of a model list doesn't say. */
export function listedWindowOf(entry: Record<string, unknown>): number | undefined {
  const fields = { ...entry, ...(isPlainObject(entry.meta) && entry.meta) };
  return WINDOW_FIELDS.map((name) => Number(fields[name])).find((tokens) => tokens >= 1_000);
}
