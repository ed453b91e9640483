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
  /** Of each message. */
  messages: number[];
  /** With the instructions and the tools. */
  bytes: number;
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

/** How much one model reads at once: what its service names, or what it has shown by a refusal or by its own count. */
export class ContextWindow {
  #limit = USUAL_WINDOW;
  #knownFrom: Reading["limitKnownFrom"] = "nothing";
  #listed = 0;
  /** Each by the session. */
  readonly #counted = new Map<string, Counted>();
  /** The highest count since the requests only grow, and how often what came since then hasn't raised it. */
  readonly #highest = new Map<string, { tokens: number; followers: number }>();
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
    if (refused?.isForLength && this.#tokensOf(asker, size) < refused.tokens) this.#lower(refused.tokens, "a refusal");
  }

  /** `tokens` are those that the service says it has read of the request. */
  noteCount({ outputFolder: session }: Asker, size: RequestSize, tokens: number): void {
    if (tokens < size.bytes * LEAST_TOKENS_PER_BYTE) return;
    const before = this.#counted.get(session);
    const tokensPerByte = size.thoughts > 0 ? (before?.tokensPerByte ?? USUAL_TOKENS_PER_BYTE) : tokens / size.bytes;
    this.#counted.set(session, { size, tokens, tokensPerByte });

    // Some servers drop the beginning without a word. Then the same talk goes on, and its count doesn't grow.
    const goesOn =
      before &&
      // Thoughts leave the count with the user's next word.
      before.size.thoughts <= size.thoughts &&
      before.size.messages.length < size.messages.length &&
      before.size.messages.every((bytes, place) => bytes === size.messages[place]);
    if (!goesOn) this.#highest.delete(session);
    const highest = this.#highest.get(session);
    if (!highest || tokens > highest.tokens) this.#highest.set(session, { tokens, followers: 0 });
    else if (!growsWith(before, size, tokens) && ++highest.followers >= 3 && this.#knownFrom !== "its service") {
      this.#lower(highest.tokens, "a count that stood still");
    }
  }

  #refusedOf({ turnId, outputFolder }: Asker) {
    const refused = this.#refused.get(outputFolder);
    return refused?.turnId === turnId ? refused : undefined;
  }

  #lower(tokens: number, knownFrom: Reading["limitKnownFrom"]): void {
    if (tokens < this.#limit) [this.#limit, this.#knownFrom] = [tokens, knownFrom];
  }

  #tokensOf({ outputFolder }: Asker, { bytes, thoughts }: RequestSize): number {
    const counted = this.#counted.get(outputFolder);
    const { tokensPerByte = USUAL_TOKENS_PER_BYTE } = counted ?? {};
    // Whether its thoughts are read, only the service's own count tells.
    const known = thoughts > 0 && counted?.size.thoughts ? counted : undefined;
    return Math.round((known?.tokens ?? 0) + (bytes - (known?.size.bytes ?? 0)) * tokensPerByte);
  }
}

/**
 * Whether the count has what came since then. Where the beginning is dropped, it hasn't, each time. Where plan mode has
 * fewer tools, or a service leaves out what it still knew, it falls once.
 */
const growsWith = (before: Counted | undefined, size: RequestSize, tokens: number) =>
  before && tokens - before.tokens >= (size.bytes - before.size.bytes) * LEAST_TOKENS_PER_BYTE;

/** Undefined when the entry of a model list doesn't say. */
export function listedWindowOf(entry: Record<string, unknown>): number | undefined {
  const fields = { ...entry, ...(isPlainObject(entry.meta) && entry.meta) };
  return WINDOW_FIELDS.map((name) => Number(fields[name])).find((tokens) => tokens >= 1_000);
}
