/** Lets one line per key and interval through, and counts the others. */
export class LogRateLimiter {
  private readonly keys = new Map<string, { lastLoggedAt: number; suppressed: number }>();

  constructor(
    private readonly intervalMs = 60_000,
    private readonly now: () => number = Date.now,
  ) {}

  shouldLog(key: string): { suppressedCount: number } | null {
    const now = this.now();
    const known = this.keys.get(key);
    if (known && now - known.lastLoggedAt < this.intervalMs) {
      known.suppressed++;
      return null;
    }
    this.keys.set(key, { lastLoggedAt: now, suppressed: 0 });
    return { suppressedCount: known?.suppressed ?? 0 };
  }

  reset(key: string): void {
    this.keys.delete(key);
  }
}
