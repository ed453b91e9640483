import { difference, isSubset } from "es-toolkit";
import type { GatewayFailure } from "./gatewayErrors.ts";
import { COMPLAINTS } from "./serviceWords.ts";

/** Fields that some models insist on, also where they have never given one. */
const INSISTED_ON = ["reasoning_content", "thought_signature"];

/** What one model has been found to refuse, or to insist on. It is learnt anew after a restart: services change. */
export class ModelHabits {
  #isBlind = false;
  /** Each with the others of its request. */
  #refusedPictures: string[][] = [];
  readonly #refusedFields = new Set<string>();
  readonly #missedFields = new Set<string>();

  takesField = (name: string) => !this.#refusedFields.has(name);
  misses = (name: string) => this.#missedFields.has(name) && this.takesField(name);

  /**
   * All but those that were refused alone. If others were refused together, the newer half, and the newer half of that: one
   * may be broken, or all together too large.
   */
  picturesTakenOf(pictures: string[]): string[] {
    const refusedAlone = this.#refusedPictures.filter(({ length }) => length === 1).flat();
    const choices = [difference(pictures, refusedAlone)];
    for (let newer = pictures; newer.length > 0; choices.push(newer)) newer = newer.slice(Math.ceil(newer.length / 2));
    const taken = choices.find((choice) => !this.#refusedPictures.some((refused) => isSubset(choice, refused)));
    return this.#isBlind || !taken ? [] : taken;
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

    const isBlind = sent.pictures.length > 0 && failure.complainsOf(COMPLAINTS.noPictures);
    if (isBlind) this.#isBlind = true;
    else if (failure.code !== "MODEL_REQUEST_REFUSED" && failure.code !== "CONTEXT_OVERFLOW") return false;
    // What is refused without pictures, too, was never refused for them.
    this.#refusedPictures = sent.pictures.length > 0 ? [...this.#refusedPictures, sent.pictures] : [];
    return sent.pictures.length > 0;
  }
}
