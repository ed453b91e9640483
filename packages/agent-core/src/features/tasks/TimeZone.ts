export const DAY_MS = 86_400_000;

/** What the clocks of one place show. A "wall time" is such a reading, in milliseconds as if it were UTC. */
export class TimeZone {
  readonly name: string;
  readonly #format: Intl.DateTimeFormat;

  /** Without a name, or with one that is unknown, it is the system's. */
  constructor(name?: string | null) {
    this.#format =
      offsetFormatOf(name ?? undefined) ?? new Intl.DateTimeFormat("en-US", { timeZoneName: "longOffset" });
    // A system zone that is only an offset has no name.
    this.name = this.#format.resolvedOptions().timeZone ?? "local";
  }

  wallTimeAt(moment: number): number {
    return moment + this.#offsetAt(moment);
  }

  /**
   * When the clocks show this: twice on the night they are set back. A reading that they jump over counts as if they
   * hadn't, so 02:30 becomes 03:30.
   */
  momentsOf(wallTime: number): number[] {
    const byOldOffset = wallTime - this.#offsetAt(wallTime - DAY_MS);
    const byNewOffset = wallTime - this.#offsetAt(wallTime + DAY_MS);
    if (byOldOffset === byNewOffset) return [byOldOffset];
    const real = [byOldOffset, byNewOffset].filter((moment) => this.wallTimeAt(moment) === wallTime);
    return real.length > 0 ? real : [byOldOffset];
  }

  /** Like "2026-03-08 09:00". */
  describe(moment: number): string {
    return new Date(this.wallTimeAt(moment)).toISOString().slice(0, 16).replace("T", " ");
  }

  /** Like "Mon 2026-03-09 09:00". */
  describeWithWeekday(moment: number): string {
    return `${new Date(this.wallTimeAt(moment)).toUTCString().slice(0, 3)} ${this.describe(moment)}`;
  }

  #offsetAt(moment: number): number {
    const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d+):(\d+)/.exec(this.#format.format(moment)) ?? [];
    return (sign === "-" ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * 60_000;
  }
}

function offsetFormatOf(timeZone: string | undefined): Intl.DateTimeFormat | undefined {
  try {
    return new Intl.DateTimeFormat("en-US", { timeZone, timeZoneName: "longOffset" });
  } catch {
    // The preference takes any text.
    return undefined;
  }
}
