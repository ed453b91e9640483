import type { GatewayFailure } from "./gatewayErrors.ts";
import { COMPLAINTS } from "./serviceWords.ts";

/** Fields that some models insist on, also where they have never given one. */
const INSISTED_ON = ["reasoning_content", "thought_signature"];

/** What one model has been found to refuse, or to insist on. It is learnt anew after a restart: services change. */
export class ModelHabits {
  #isBlind = false;
  readonly #refusedPictures = new Set<string>();
  readonly #refusedFields = new Set<string>();
  readonly #missedFields = new Set<string>();

  takesPicture = (path: string) => !this.#isBlind && !this.#refusedPictures.has(path);
  takesField = (name: string) => !this.#refusedFields.has(name);
  misses = (name: string) => this.#missedFields.has(name) && this.takesField(name);

  /** `sent` are what the request held beyond the plainest one. True when the next request will differ for it. */
  learnFrom(failure: GatewayFailure, sent: { fields: Set<string>; pictures: string[] }): boolean {
    const named = (name: string) => failure.complainsOf(new RegExp(`\\b${name}\\b`));
    if (failure.complainsOf(COMPLAINTS.missesField)) {
      const missed = INSISTED_ON.filter((name) => named(name) && !this.#missedFields.has(name));
      for (const name of missed) this.#missedFields.add(name);
      if (missed.length > 0) return true;
    }
    const refused = [...sent.fields].filter(named);
    for (const name of refused) this.#refusedFields.add(name);
    if (refused.length > 0) return true;

    if (sent.pictures.length === 0) return false;
    if (failure.complainsOf(COMPLAINTS.noPictures)) this.#isBlind = true;
    else if (failure.code !== "MODEL_REQUEST_REFUSED" && failure.code !== "CONTEXT_OVERFLOW") return false;
    // It may be one broken picture, so the next one is tried again.
    for (const path of sent.pictures) this.#refusedPictures.add(path);
    return true;
  }
}
