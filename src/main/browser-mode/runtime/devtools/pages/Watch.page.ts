import delay from "./delay.page.ts";
import { notePassing } from "./passingTexts.page.ts";
import { type PageReading, readPage } from "./readPage.page.ts";
import { ancestorsOf } from "./rowsOf.page.ts";

export interface Watched {
  /** All that has stood there. Nothing is one, too. */
  texts: ReadonlySet<string | undefined>;
  /** When others came, the last one first. */
  turns: readonly number[];
}

interface Known extends Watched {
  last?: string;
  /** When that came. */
  since: number;
  /** Of its element, once there has been a turn. */
  shape?: number;
}

const PAUSE_MS = 1000;
/** Longer than most pictures and counts stand still that a page renews by itself. */
export const SLOW_MS = 15_000;
/** A loading makes two. */
const MOST_ONCE = 2;
const KEY = Symbol.for("korvane.watch");

/**
 * What changes by itself: seen while the agent thinks, so that it needn't wait for that. The lines of a list go on together
 * in each of their columns: any next one may be the line that says how long ago something was.
 */
export class Watch {
  private readonly places: Map<string, Known>;
  private known: ReadonlyMap<string, Watched> | undefined;
  /** Each has its number: they are long. */
  private readonly shapes: Map<string, number>;
  private until = 0;

  static get current(): Watch {
    return Reflect.get(document, KEY) ?? new Watch([], new Map());
  }

  private constructor(places: [string, Known][], shapes: Map<string, number>) {
    this.places = new Map(places);
    this.shapes = shapes;
    Reflect.set(document, KEY, this);
  }

  /** After the agent has used the page: what that has changed doesn't count. */
  static beginAnew(): void {
    const { current } = Watch;
    const goingOn = current.goingOn();
    const isKept = ([place]: [string, Known]) => current.columnsOf(place).some((column) => goingOn.has(column));
    void new Watch([...current.places].filter(isKept), current.shapes).goOn();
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
    const { texts, sources } = reading;
    const now = new Map(texts.map(([place, text], index) => [place, { text, source: sources[index] }]));
    const since = performance.now();
    for (const place of new Set([...this.places.keys(), ...now.keys()])) {
      const [known, { text: last, source } = {}] = [this.places.get(place), now.get(place)];
      if (known && known.last === last) continue;
      const texts = new Set([...(known?.texts ?? []), last]);
      const turns = known ? [since, ...known.turns] : [];
      const shape = known && source ? this.shapeOf(source) : known?.shape;
      this.places.set(place, { texts, last, since, turns, shape });
      this.known = undefined;
    }
  }

  /** All that have changed more than once, as loading does. */
  get columns(): ReadonlyMap<string, Watched> {
    this.known ??= this.readColumns();
    return this.known;
  }

  goingOn(): ReadonlyMap<string, Watched> {
    const isLate = ({ turns }: Watched) => performance.now() - (turns[0] ?? 0) < SLOW_MS;
    return new Map([...this.columns].filter(([, it]) => isLate(it)));
  }

  /** All that stand at one place in lines of the same shape, whatever is taken for a line. None without a turn. */
  columnsOf(place: string): string[] {
    const { turns, shape } = this.places.get(place) ?? {};
    if (!turns?.length) return [];
    return [...place.matchAll(/\d+/g)].map(({ index, 0: step }) => {
      return `${place.slice(0, index)}*${place.slice(index + step.length)} ${shape}`;
    });
  }

  /** When what stands there came. */
  since(place: string): number | undefined {
    return this.places.get(place)?.since;
  }

  /** By its tags and classes, up to the page's. */
  private shapeOf(source: Element | Text): number {
    const around = source instanceof Element ? source : source.parentElement;
    const tags = around ? [around, ...ancestorsOf(around)] : [];
    const shape = tags.map((it) => `${it.localName}.${it.getAttribute("class")}`).join();
    const number = this.shapes.get(shape) ?? this.shapes.size;
    this.shapes.set(shape, number);
    return number;
  }

  private readColumns(): Map<string, Watched> {
    const turned = [...this.places].filter(([, { turns }]) => turns.length > 0);
    if (new Set(turned.flatMap(([, { turns }]) => turns)).size <= MOST_ONCE) return new Map();
    const all = Map.groupBy(
      turned.flatMap(([place, known]) => this.columnsOf(place).map((column) => ({ column, known }))),
      (it) => it.column,
    );
    const columns = [...all].map(([column, lines]): [string, Watched] => {
      const texts = new Set(lines.flatMap(({ known }) => [...known.texts]));
      return [column, { texts, turns: latestOf(lines.flatMap(({ known }) => known.turns)) }];
    });
    return new Map(columns.filter(([, { turns }]) => turns.length > MOST_ONCE));
  }
}

/** Those after which it didn't stand still. Nobody may have looked for a while. */
function latestOf(turns: number[]): number[] {
  const all = [...new Set(turns)].sort((one, other) => other - one);
  const end = all.findIndex((turn, index) => turn - (all[index + 1] ?? 0) > 2 * SLOW_MS);
  return end < 0 ? all : all.slice(0, end + 1);
}
