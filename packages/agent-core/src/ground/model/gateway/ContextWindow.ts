import { isPlainObject } from "@korvane/protocol";

/** In tokens: most services take more, and a longer request is slow and dear. */
const USUAL_WINDOW = 100_000;
const USUAL_TOKENS_PER_BYTE = 0.28;
const WINDOW_FIELDS = ["context_length", "max_context_length", "context_window", "max_model_len", "n_ctx"];

/** How much one model reads at once: as its service lists it, until a refusal or the counted tokens say otherwise. */
export class ContextWindow {
  #tokensPerByte = USUAL_TOKENS_PER_BYTE;
  #last = { session: "", bytes: 0, tokens: 0 };

  constructor(private tokens = USUAL_WINDOW) {}

  /** The share of the window that a request takes; above 1, it doesn't fit. */
  fillOf(bytes: number): number {
    return (bytes * this.#tokensPerByte) / this.tokens;
  }

  noteRefusal(bytes: number): void {
    this.tokens = Math.min(this.tokens, bytes * this.#tokensPerByte);
  }

  /** `tokens` are those that the service says it has read of a session's request. */
  noteUsage(session: string, bytes: number, tokens: number): void {
    const before = this.#last;
    this.#last = { session, bytes, tokens };
    const added = bytes - before.bytes;
    const isLevel = tokens < before.tokens + added * this.#tokensPerByte * 0.2 && tokens > before.tokens * 0.9;
    // Some servers drop the beginning without a word. Then what a session adds comes to no more tokens.
    if (session === before.session && added > 1_000 && isLevel) this.tokens = Math.min(this.tokens, tokens);
    // Far fewer than usual come from a service that leaves out what it still knew.
    else if (tokens / bytes > 0.1) this.#tokensPerByte = tokens / bytes;
  }
}

/** Undefined when the entry of a model list doesn't say. */
export function listedWindowOf(entry: Record<string, unknown>): number | undefined {
  const fields = { ...entry, ...(isPlainObject(entry.meta) && entry.meta) };
  return WINDOW_FIELDS.map((name) => Number(fields[name])).find((tokens) => tokens >= 1_000);
}
