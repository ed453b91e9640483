import delay from "./delay.page.ts";
import { notePassing } from "./passingTexts.page.ts";
import { type PageReading, readPage } from "./readPage.page.ts";

export interface Watched {
  /** All that has stood there. Nothing is one, too. */
  texts: ReadonlySet<string | undefined>;
  last?: string;
  turns: number;
  /** When the last of it came. */
  since: number;
}

const PAUSE_MS = 1000;
/** Longer than most pictures and counts stand still that a page renews by itself. */
export const SLOW_MS = 15_000;
/** A loading makes two. */
const MOST_ONCE = 2;
const KEY = Symbol.for("korvane.watch");

/** What changes by itself, by place: seen while the agent thinks, so that it needn't wait for that. */
export class Watch {
  private readonly places: Map<string, Watched>;
  private until = 0;

  static get current(): Watch {
    return Reflect.get(document, KEY) ?? new Watch([]);
  }

  private constructor(known: [string, Watched][]) {
    this.places = new Map(known);
    Reflect.set(document, KEY, this);
  }

  /** After the agent has used the page: what that has changed doesn't count. */
  static beginAnew(): void {
    void new Watch(Watch.current.goingOn()).goOn();
  }

  async goOn(): Promise<void> {
    const isRunning = this.until > 0;
    this.until = performance.now() + SLOW_MS;
    if (isRunning) return;
    while (performance.now() < this.until && Watch.current === this) {
      this.note(readPage());
      await delay(PAUSE_MS);
    }
    this.until = 0;
  }

  note(reading: PageReading): void {
    notePassing(reading);
    const now = new Map(reading.texts);
    const since = performance.now();
    for (const place of new Set([...this.places.keys(), ...now.keys()])) {
      const [known, last] = [this.places.get(place), now.get(place)];
      if (known && known.last === last) continue;
      const turns = known ? known.turns + 1 : 0;
      this.places.set(place, { texts: new Set([...(known?.texts ?? []), last]), last, turns, since });
    }
  }

  goingOn(): [string, Watched][] {
    const isLate = ({ since }: Watched) => performance.now() - since < SLOW_MS;
    return [...this.places].filter(([, it]) => it.turns > MOST_ONCE && isLate(it));
  }

  at(place: string): Watched | undefined {
    return this.places.get(place);
  }
}
