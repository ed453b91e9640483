import { CappedJournal } from "@korvane/files";
import type { ObserverName } from "./ProcessHealthMonitor.ts";

const MAX_JOURNAL_BYTES = 512 * 1024;

/** Writes one line before it returns, so that the line is there after a kill. Never fails. */
export type ProcessHealthJournal = <Entry extends { type: string }>(entry: Entry) => void;

/** "process-health.jsonl", to which the watchdog, the observer and the main process all append. */
export function openProcessHealthJournal(path: string, observer: ObserverName): ProcessHealthJournal {
  const journal = new CappedJournal(path, MAX_JOURNAL_BYTES);
  return (entry) => {
    try {
      journal.append({ observer, ...entry });
    } catch {
      // A full disk may be the very reason for a stall; the watch goes on without its notes.
    }
  };
}
