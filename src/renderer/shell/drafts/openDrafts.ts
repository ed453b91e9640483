import { stopAll } from "../stopAll.ts";

interface OpenDraft {
  save(): Promise<unknown>;
  /** Lets nobody write in it, until the returned function is called. */
  freeze?(): () => void;
}

const drafts = new Set<OpenDraft>();

/**
 * For a page that saves what is written in it only now and then. Before a quit, a company switch or a backup it is
 * frozen and then saved, too, until the returned function is called.
 */
export function registerOpenDraft(draft: OpenDraft): () => void {
  drafts.add(draft);
  return () => void drafts.delete(draft);
}

/** Returns the function that ends this freeze. */
export function freezeOpenDrafts(): () => void {
  return stopAll(...[...drafts].map((draft) => draft.freeze?.() ?? (() => {})));
}

/** Never rejects: each page tells of its own failure. */
export async function saveOpenDrafts(): Promise<void> {
  await Promise.allSettled([...drafts].map((draft) => draft.save()));
}
