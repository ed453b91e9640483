const savers = new Set<() => Promise<unknown>>();

/**
 * For a page that saves what is written in it only now and then. `save` also runs before a quit, a company switch or a
 * backup, until the returned function is called.
 */
export function registerOpenDraft(save: () => Promise<unknown>): () => void {
  savers.add(save);
  return () => void savers.delete(save);
}

/** Never rejects: each page tells of its own failure. */
export async function saveOpenDrafts(): Promise<void> {
  await Promise.allSettled([...savers].map((save) => save()));
}
