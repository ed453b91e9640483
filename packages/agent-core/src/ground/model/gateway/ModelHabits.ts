import { difference, intersection } from "es-toolkit";
import type { GatewayFailure } from "./gatewayErrors.ts";
import { COMPLAINTS } from "./serviceWords.ts";

/** Fields that some models insist on, also where they have never given one. */
const INSISTED_ON = ["reasoning_content", "thought_signature"];

/** What one model has been found to refuse, or to insist on. It is learnt anew after a restart: services change. */
export class ModelHabits {
  #isBlind = false;
  /** Each with the others of its request: only one that was refused alone is known to be at fault. */
  readonly #refusedPictures: string[][] = [];
  readonly #refusedFields = new Set<string>();
  readonly #missedFields = new Set<string>();

  takesField = (name: string) => !this.#refusedFields.has(name);
  misses = (name: string) => this.#missedFields.has(name) && this.takesField(name);

  /** Of pictures that were refused together, the newer half is tried: one may be broken, or all together too large. */
  picturesTakenOf(pictures: string[]): string[] {
    let taken = this.#isBlind ? [] : pictures;
    for (const refused of this.#refusedPictures) {
      const again = intersection(taken, refused);
      if (again.length === refused.length) taken = difference(taken, again.slice(0, Math.ceil(again.length / 2)));
    }
    return taken;
  }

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
    this.#refusedPictures.push(sent.pictures);
    return true;
  }
}
