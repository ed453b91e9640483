import { stopAll } from "../stopAll.ts";

export interface DraftLifecycleOptions {
  onPrepare(listener: (requestId: string) => void): () => void;
  onRelease(listener: (requestId: string) => void): () => void;
  acknowledge(requestId: string, ok: boolean): void;
  /** Returns the function that ends this freeze. */
  freeze(): () => void;
  /** Settles when every staged draft is written. */
  flush(): Promise<void>;
}

/** Before a quit or a backup, the main process asks for the drafts to be saved and then left alone until it says so. */
export function startDraftLifecycleCoordinator(options: DraftLifecycleOptions): () => void {
  const { onPrepare, onRelease, acknowledge, freeze, flush } = options;
  const freezes = new Map<string, () => void>();

  async function prepare(requestId: string): Promise<void> {
    // The request is repeated until it is answered.
    if (freezes.has(requestId)) return;
    try {
      freezes.set(requestId, freeze());
    } catch {
      return acknowledge(requestId, false);
    }
    const [outcome] = await Promise.allSettled([Promise.resolve().then(flush)]);
    if (!freezes.has(requestId)) return;
    if (outcome.status === "rejected") release(requestId);
    acknowledge(requestId, outcome.status === "fulfilled");
  }

  function release(requestId: string): void {
    const endFreeze = freezes.get(requestId);
    freezes.delete(requestId);
    endFreeze?.();
  }

  return stopAll(onPrepare(prepare), onRelease(release), () => [...freezes.keys()].forEach(release));
}
