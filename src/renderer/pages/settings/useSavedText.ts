import { useEffect, useRef } from "react";
import { registerOpenDraft } from "../../shell/drafts/openDrafts.ts";
import { useLastingState } from "../../shell/state/lastingState.tsx";
import { useLatest } from "../../ui-kit/useLatest.ts";

/**
 * The text of a field that is saved when it loses the focus, or goes away with its page or the window. `save` resolves with what is
 * saved then, or what shall stand in the field after a failure. `unsaved` is what a field on an earlier page couldn't save.
 */
export function useSavedText(name: string, saved: string, save: (text: string) => Promise<string>, unsaved = saved) {
  const [entry, setEntry] = useLastingState(name, { saved, text: unsaved }, () => void commit());
  if (entry.saved !== saved) setEntry({ saved, text: entry.text === entry.saved ? saved : entry.text });
  const beingSaved = useRef<string>(null);

  async function commit(): Promise<void> {
    const { text } = entry;
    if (text === saved || text === beingSaved.current) return;
    beingSaved.current = text;
    const savedText = await save(text);
    beingSaved.current = null;
    // What has been typed since stays.
    setEntry((now) => (now.text === text ? { ...now, text: savedText } : now));
  }

  const latestCommit = useLatest(commit);
  useEffect(() => registerOpenDraft({ save: () => latestCommit.current() }), [latestCommit]);
  return { text: entry.text, type: (text: string) => setEntry((now) => ({ ...now, text })), commit };
}
