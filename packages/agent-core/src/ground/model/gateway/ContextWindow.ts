import { isPlainObject } from "@korvane/protocol";
import type { ModelInput, Reading } from "../TurnModel.ts";

/** In tokens: most services take more, and a longer request is slow and dear. */
const USUAL_WINDOW = 100_000;
const USUAL_TOKENS_PER_BYTE = 0.28;
/** Hardly a text has fewer. A service that counts less has left out what it still knew. */
const LEAST_TOKENS_PER_BYTE = 0.1;
const WINDOW_FIELDS = ["context_length", "max_context_length", "context_window", "max_model_len", "n_ctx"];

/** How large a request is, without thoughts: some services read those since the user's last word, others none. */
export interface RequestSize {
  bytes: number;
  /** Of the instructions and the tools, which nobody can shorten. */
  instructions: number;
  /** Of the thoughts since the user's last word. */
  thoughts: number;
}

interface Counted {
  size: RequestSize;
  tokens: number;
  /** Of the last request without thoughts. */
  tokensPerByte: number;
}

type Asker = Pick<ModelInput, "turnId" | "outputFolder">;

/** How much one model reads at once: what its service names, or what it has shown by a refusal. */
export class ContextWindow {
  #limit = USUAL_WINDOW;
  #knownFrom: Reading["limitKnownFrom"] = "nothing";
  #listed = 0;
  /** Each by the session. */
  readonly #counted = new Map<string, Counted>();
  /** Proved once the same turn's shorter request is taken. For any other turn it counts for nothing. */
  readonly #refused = new Map<string, { turnId: string; tokens: number; isForLength: boolean }>();

  reading(asker: Asker, size: RequestSize): Reading {
    const tokens = this.#tokensOf(asker, size);
    const limit = this.limitFor(asker);
    return { tokens, limit, limitKnownFrom: limit < this.#limit ? "a refusal" : this.#knownFrom };
  }

  limitFor(asker: Asker): number {
    return Math.min(this.#limit, this.#refusedOf(asker)?.tokens ?? this.#limit);
  }

  /** A server may be started anew with another window. */
  noteListed(tokens: number): void {
    if (tokens !== this.#listed) [this.#limit, this.#knownFrom] = [tokens, "its service"];
    this.#listed = tokens;
  }

  /** `isForLength`: the service has said so. */
  noteRefusal(asker: Asker, size: RequestSize, isForLength: boolean): void {
    const { turnId, outputFolder } = asker;
    this.#refused.set(outputFolder, { turnId, tokens: this.#tokensOf(asker, size), isForLength });
  }

  noteTaken(asker: Asker, size: RequestSize): void {
    const refused = this.#refusedOf(asker);
    this.#refused.delete(asker.outputFolder);
    if (!refused?.isForLength || this.#tokensOf(asker, size) >= refused.tokens) return;
    if (refused.tokens < this.#limit) [this.#limit, this.#knownFrom] = [refused.tokens, "a refusal"];
  }

  /** `tokens` are those that the service says it has read of the request. */
  noteCount({ outputFolder: session }: Asker, size: RequestSize, tokens: number): void {
    if (tokens < size.bytes * LEAST_TOKENS_PER_BYTE) return;
    const before = this.#counted.get(session);
    const tokensPerByte = size.thoughts > 0 ? (before?.tokensPerByte ?? USUAL_TOKENS_PER_BYTE) : tokens / size.bytes;
    this.#counted.set(session, { size, tokens, tokensPerByte });
  }

  #refusedOf({ turnId, outputFolder }: Asker) {
    const refused = this.#refused.get(outputFolder);
    return refused?.turnId === turnId ? refused : undefined;
  }

  #tokensOf({ outputFolder }: Asker, { bytes, thoughts }: RequestSize): number {
    const counted = this.#counted.get(outputFolder);
    const { tokensPerByte = USUAL_TOKENS_PER_BYTE } = counted ?? {};
    // Whether its thoughts are read, only the service's own count tells.
    const known = thoughts > 0 && counted?.size.thoughts ? counted : undefined;
    return Math.round((known?.tokens ?? 0) + (bytes - (known?.size.bytes ?? 0)) * tokensPerByte);
  }
}

/** Undefined when the entry of a model list doesn't say. */
export function listedWindowOf(entry: Record<string, unknown>): number | undefined {
  const fields = { ...entry, ...(isPlainObject(entry.meta) && entry.meta) };
  return WINDOW_FIELDS.map((name) => Number(fields[name])).find((tokens) => tokens >= 1_000);
}
