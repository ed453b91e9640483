import { stat } from "node:fs/promises";
import { check, checked, createRequestTracker, LightCopyRequest, LightCopyResult } from "@korvane/protocol";
import type { Surroundings } from "./Surroundings.ts";

const ANSWER_LIMIT_MS = 60_000;
/** As many as go along with one request to a model. */
const MOST_KEPT = 10;

type Asked = Omit<LightCopyRequest["payload"], "requestId">;

/** Copies of pictures that are too large for a model. Each of a turn's requests shows them again. */
export class PictureLine {
  readonly #kept = new Map<string, Promise<string | null>>();
  readonly #questions;

  constructor(post: (message: unknown) => void, newId: Surroundings["newId"]) {
    this.#questions = createRequestTracker<Asked, LightCopyRequest, string | null>({
      generateId: newId,
      buildEnvelope: (requestId, asked) =>
        checked(LightCopyRequest, { event: "picture.light-copy", payload: { requestId, ...asked } }),
      send: post,
      parseResult(message) {
        const result = check(LightCopyResult, message);
        if (!result.ok) return null;
        const { requestId, jpegBase64 } = result.value.payload;
        return { requestId, settle: ({ resolve }) => resolve(jpegBase64) };
      },
      timeoutMs: ANSWER_LIMIT_MS,
      timeoutError: () => new Error("No copy of the picture came"),
    });
  }

  /** A JPEG in base64, or null when none can be made now. */
  async lightCopy(asked: Asked): Promise<string | null> {
    const key = `${(await stat(asked.path)).mtimeMs} ${asked.path}`;
    const copy = this.#kept.get(key) ?? this.#questions.request(asked).catch(() => null);
    this.#kept.delete(key);
    this.#kept.set(key, copy);
    const [oldest = ""] = this.#kept.keys();
    if (this.#kept.size > MOST_KEPT) this.#kept.delete(oldest);
    const jpeg = await copy;
    // A window may be there the next time.
    if (!jpeg) this.#kept.delete(key);
    return jpeg;
  }

  receive(message: unknown): boolean {
    return this.#questions.handleMessage(message);
  }

  close(reason: Error): void {
    this.#questions.rejectAll(reason);
  }
}
