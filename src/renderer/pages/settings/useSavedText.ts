import { useEffect, useRef } from "react";
import { registerOpenDraft } from "../../shell/drafts/openDrafts.ts";
import { useLastingState } from "../../shell/state/lastingState.tsx";
import { getSessionScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { useLatest } from "../../ui-kit/useLatest.ts";

/**
 * The text of a field that is saved when it loses the focus, or goes away with its page or the window: for the account and
 * company that it was written in, or not at all. `save` resolves with what is saved then, or what shall stand in the field
 * after a failure. `unsaved` is what a field on an earlier page couldn't save.
 */
export function useSavedText(name: string, saved: string, save: (text: string) => Promise<string>, unsaved = saved) {
  const owner = JSON.stringify(useSessionScope());
  const [entry, setEntry] = useLastingState(name, { owner, saved, text: unsaved }, () => void commit());
  if (entry.owner !== owner) setEntry({ owner, saved, text: unsaved });
  else if (entry.saved !== saved) setEntry({ owner, saved, text: entry.text === entry.saved ? saved : entry.text });
  const lastSave = useRef<{ text: string; done: Promise<void> }>(null);
  const isFrozen = useRef(false);

  /** Whoever waits for it, as a company switch and a quit do, waits for a save that has already begun, too. */
  async function commit(): Promise<void> {
    const { text } = entry;
    const before = lastSave.current;
    if (text === (before?.text ?? saved)) return before?.done;
    const now = { text, done: Promise.resolve(before?.done).then(() => send(text)) };
    lastSave.current = now;
    // Also when the field has gone by then.
    const release = registerOpenDraft({ save: () => now.done });
    await now.done;
    release();
    if (lastSave.current === now) lastSave.current = null;
  }

  async function send(text: string): Promise<void> {
    if (JSON.stringify(getSessionScope()) !== entry.owner) return;
    const savedText = await save(text);
    // What has been typed since stays.
    setEntry((now) => (now.text === text ? { ...now, text: savedText } : now));
  }

  const latestCommit = useLatest(commit);
  useEffect(() => {
    const setFrozen = (frozen: boolean) => {
      isFrozen.current = frozen;
    };
    return registerOpenDraft({
      save: () => latestCommit.current(),
      freeze() {
        setFrozen(true);
        return () => setFrozen(false);
      },
    });
  }, [latestCommit]);
  const type = (text: string) => isFrozen.current || setEntry((now) => ({ ...now, text }));
  return { text: entry.text, type, commit };
}
