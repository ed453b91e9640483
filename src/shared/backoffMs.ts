/** The wait before retry number `attempt`, counted from 0: doubled each time, up to the cap. */
export function backoffMs(attempt: number, { baseMs, capMs }: { baseMs: number; capMs: number }): number {
  return Math.min(baseMs * 2 ** attempt, capMs);
}
