import { difference, intersection, isSubset } from "es-toolkit";
import type { GatewayFailure } from "./gatewayErrors.ts";
import { COMPLAINTS } from "./serviceWords.ts";

/** Fields that some models insist on, also where they have never given one. */
const INSISTED_ON = ["reasoning_content", "thought_signature", "max_tokens"];
/** What makers give on wires of their own, though not with every model or to every account. */
const WISHES = ["adaptive", "summary"];

/** What one model has been found to refuse, or to insist on. It is learnt anew after a restart: services change. */
export class ModelHabits {
  #isBlind = false;
  /** Each with the others of its request. */
  #refusedPictures: string[][] = [];
  readonly #refusedFields = new Set<string>();
  readonly #missedFields = new Set<string>();
  /** Some use tools only at /responses or, where a gateway has no such place, without thinking. */
  usesTools: "anywhere" | "at /responses" | "without thinking" = "anywhere";
  /** Some gateways pass on a call's signature only from there. */
  signsInFunction = false;

  takesField = (name: string) => !this.#refusedFields.has(name);
  misses = (name: string) => this.#missedFields.has(name) && this.takesField(name);

  /**
   * All but those that were refused alone. If others were refused together, the newer half of them is tried: one may be
   * broken, or all together too large.
   */
  picturesTakenOf(pictures: string[]): string[] {
    if (this.#isBlind) return [];
    const refusedAlone = this.#refusedPictures.filter(({ length }) => length === 1).flat();
    const others = difference(pictures, refusedAlone);
    if (!this.#refusedPictures.some((refused) => isSubset(others, refused))) return others;
    let taken = pictures;
    for (const refused of this.#refusedPictures) {
      if (isSubset(taken, refused))
        taken = difference(taken, intersection(taken, refused).slice(0, Math.ceil(refused.length / 2)));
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
      if (named("thought_signature") && !this.signsInFunction) {
        this.signsInFunction = true;
        return true;
      }
    }
    if (this.usesTools === "anywhere" && failure.complainsOf(COMPLAINTS.atResponses)) {
      this.usesTools = "at /responses";
      return true;
    }
    if (this.usesTools === "at /responses" && failure.code === "MODEL_ADDRESS_WRONG") {
      this.usesTools = "without thinking";
      return true;
    }
    const refused = [...sent.fields, ...WISHES.filter(this.takesField)].filter(named);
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
