/*
 * A small queue of crash markers is kept in one JSON file, with no copy in memory: each operation
 * reads the file anew and writes the whole list back. A marker stays until it is removed by its
 * occurrence id or pushed out by newer ones.
 */
import { openRecord, positiveInteger, z } from "@korvane/protocol";
import { JournalFile } from "./JournalFile.ts";

export const CrashSessionMarker = openRecord({
  occurrenceId: z.string(),
  pid: positiveInteger,
  release: z.string(),
  environment: z.string(),
  startedAt: z.number(),
  state: z.enum(["running", "clean-exit", "fatal-reported"]),
  updatedAt: z.number(),
});
export type CrashSessionMarker = z.infer<typeof CrashSessionMarker>;

const PendingSessions = openRecord({ sessions: z.array(CrashSessionMarker) });
const MAX_SESSIONS = 5;

/** The lost launches that the error-report service hasn't heard of yet, oldest first. */
export class PendingCrashReplay {
  private readonly file: JournalFile<z.infer<typeof PendingSessions>>;

  constructor(path: string) {
    this.file = new JournalFile(path, PendingSessions, "pending replay");
  }

  list(): CrashSessionMarker[] {
    return this.file.read()?.sessions ?? [];
  }

  push(marker: CrashSessionMarker): void {
    // A marker that is queued already moves to the end instead of standing there twice.
    const sessions = [...this.list().filter(({ occurrenceId }) => occurrenceId !== marker.occurrenceId), marker];
    if (sessions.length > MAX_SESSIONS) {
      console.warn("[observability] pending replay queue overflow, dropping oldest", sessions[0]?.occurrenceId);
    }
    // A sixth marker pushes out the one at index 0, which the warning has just named.
    this.file.write({ sessions: sessions.slice(-MAX_SESSIONS) });
  }

  remove(occurrenceId: string): void {
    const all = this.list();
    const sessions = all.filter((marker) => marker.occurrenceId !== occurrenceId);
    if (sessions.length === all.length) return;
    // An emptied queue leaves no file, which reads as an empty list again.
    if (sessions.length > 0) this.file.write({ sessions });
    else this.file.clear();
  }
}
