import { asList, asRecord } from "#shared/looseRecords.ts";

/** Two ways to tell that two sets of cards are the same questions, where no id of a waiting says so. */
export interface CardIdentity {
  /** Their ids and words. None when a card lacks either. */
  signature: string | undefined;
  ids: string | undefined;
}

/** `holder` is a list of cards, or has one as `cards`, directly or in its `input`. */
export function cardIdentityOf(holder: unknown): CardIdentity {
  const { cards, input } = asRecord(holder);
  const list = asList([holder, cards, asRecord(input).cards].find(Array.isArray)).map((it) => asRecord(it));
  const ids = list.map(({ id }) => id).filter((id) => typeof id === "string");
  const entries = list.flatMap(({ id, title, prompt, description }) => {
    const words = [title, prompt, description]
      .filter((text) => typeof text === "string")
      .map((text) => text.trim())
      .find(Boolean);
    return typeof id === "string" && words ? JSON.stringify([id, words]) : [];
  });
  return {
    signature: entries.length > 0 && entries.length === list.length ? JSON.stringify(entries.sort()) : undefined,
    ids: ids.length > 0 ? JSON.stringify(ids.sort()) : undefined,
  };
}
