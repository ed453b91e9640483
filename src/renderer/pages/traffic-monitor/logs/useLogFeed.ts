import { uniqBy } from "es-toolkit";
import { useEffect, useState } from "react";
import { stopAll } from "../../../shell/stopAll.ts";
import { onceAFrame } from "../../../ui-kit/onceAFrame.ts";

/** One of the main process's logs. */
export interface LogFeed<Entry> {
  /** What it holds so far, newest first. */
  load(): Promise<Entry[]>;
  /** An entry comes again, under the same id, when it has changed. */
  subscribe(listener: (entry: Entry) => void): () => void;
  subscribeReset?(listener: () => void): () => void;
}

const LOG_LIMIT = 1000;

/** The window's copy of a log, newest first. However fast entries come, it changes at most once a frame. */
export function useLogFeed<Entry extends { id: string }>(feed: LogFeed<Entry>): { entries: Entry[]; clear(): void } {
  const [entries, setEntries] = useState<Entry[]>([]);
  const [waiting] = useState(() => new Map<string, Entry>());

  useEffect(() => {
    let wantsHistory = true;
    const frame = onceAFrame(() => {
      const arrived = [...waiting.values()].reverse();
      waiting.clear();
      setEntries((held) => joinLogs(arrived, held));
    });
    const stopEntries = feed.subscribe((entry) => {
      waiting.set(entry.id, entry);
      frame.request();
    });
    const stopResets = feed.subscribeReset?.(() => {
      wantsHistory = false;
      waiting.clear();
      setEntries([]);
    });
    feed.load().then(
      (history) => wantsHistory && setEntries((live) => joinLogs(live, history)),
      // The list then begins with what comes live.
      () => {},
    );
    return stopAll(stopEntries, frame.cancel, () => {
      wantsHistory = false;
      stopResets?.();
    });
  }, [feed, waiting]);

  function clear() {
    waiting.clear();
    setEntries([]);
  }

  return { entries, clear };
}

/** Of an entry that is in both, the newer copy and its place count. */
function joinLogs<Entry extends { id: string }>(newer: Entry[], older: Entry[]): Entry[] {
  return uniqBy([...newer, ...older], ({ id }) => id).slice(0, LOG_LIMIT);
}
