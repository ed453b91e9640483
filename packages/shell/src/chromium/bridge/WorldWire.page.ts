/** Stands in for what can't be copied from one world to the other. */
type Mark =
  | { kind: "function"; id: number }
  | { kind: "promise"; id: number }
  | { kind: "error"; name: string; message: string; code: unknown; stack: string | undefined };

/** Marks are told from data by identity, which copying keeps: no data can pose as one. */
interface Packed {
  value: unknown;
  marks: Mark[];
}

interface Outcome extends Packed {
  ok: boolean;
}

type Signal =
  | { type: "expose"; name: string; api: Packed }
  | { type: "call"; id: number; args: Packed }
  | { type: "return"; outcome: Outcome }
  | { type: "settle"; id: number; outcome: Outcome }
  | { type: "release"; id: number };

type Callable = (...args: unknown[]) => unknown;
export type World = "bridge" | "page";

/** The page's world asks for the wire with the first event, and gets it as the second one's related target. */
export const WIRE_WANTED = "shell-wire-wanted";
export const WIRE_GIVEN = "shell-wire-given";

const MAX_DEPTH = 500;

/**
 * One end of the line between the bridge's world and the page's. The two share the DOM and nothing else, so they talk
 * by events on an element that is in no document. Events are dispatched synchronously, and so are calls.
 */
export class WorldWire {
  private lastId = 0;
  private readonly lent = new Map<number, Callable>();
  private readonly lentIds = new Map<unknown, number>();
  private readonly borrowed = new Map<number, WeakRef<Callable>>();
  private readonly awaited = new Map<number, PromiseWithResolvers<unknown>>();
  private returned: Outcome | undefined;
  private readonly unused = new FinalizationRegistry<number>((id) => this.giveBack(id));

  constructor(
    private readonly element: EventTarget,
    private readonly world: World,
    private readonly onExposed?: (name: string, api: unknown) => void,
  ) {
    element.addEventListener(world, (event) => {
      // Read once, since each reading copies it. What the browser can't copy arrives as null; the sender notices that
      // no answer came.
      const signal = event instanceof CustomEvent && event.detail;
      if (signal) this.receive(typeof signal === "string" ? JSON.parse(signal) : signal);
    });
  }

  expose(name: string, api: object): void {
    this.signal({ type: "expose", name, api: this.pack(api) });
  }

  private signal(signal: Signal): void {
    // Streamed events take this way: the worlds share a text, while a record is copied at four times the cost.
    const isPlainCall = signal.type === "call" && signal.args.marks.length === 0 && survivesJson(signal.args.value);
    const detail = isPlainCall ? JSON.stringify(signal) : signal;
    this.element.dispatchEvent(new CustomEvent(this.world === "page" ? "bridge" : "page", { detail }));
  }

  private receive(signal: Signal): void {
    switch (signal.type) {
      case "expose":
        this.onExposed?.(signal.name, this.unpack(signal.api));
        break;
      case "call": {
        const run = () => this.lent.get(signal.id)?.(...(this.unpack(signal.args) as unknown[]));
        this.signal({ type: "return", outcome: this.outcomeOf(run) });
        break;
      }
      case "return":
        this.returned = signal.outcome;
        break;
      case "settle":
        this.awaited.get(signal.id)?.[signal.outcome.ok ? "resolve" : "reject"](this.unpack(signal.outcome));
        this.awaited.delete(signal.id);
        break;
      case "release":
        this.lentIds.delete(this.lent.get(signal.id));
        this.lent.delete(signal.id);
        break;
    }
  }

  private call(id: number, args: unknown[]): unknown {
    this.signal({ type: "call", id, args: this.pack(args) });
    const outcome = this.returned;
    this.returned = undefined;
    if (!outcome) throw new TypeError("A value could not be copied between the page and its bridge");
    if (outcome.ok) return this.unpack(outcome);
    throw this.unpack(outcome);
  }

  private outcomeOf(run: () => unknown): Outcome {
    try {
      return { ok: true, ...this.pack(run()) };
    } catch (error) {
      return { ok: false, ...this.pack(error) };
    }
  }

  private pack(value: unknown): Packed {
    const marks: Mark[] = [];
    const copy = mapTree(value, (node) => {
      const mark = this.markFor(node);
      if (mark) marks.push(mark);
      return mark;
    });
    return { value: copy, marks };
  }

  private unpack({ value, marks }: Packed): unknown {
    if (marks.length === 0) return value;
    const revived = new Map<unknown, unknown>(marks.map((mark) => [mark, this.revive(mark)]));
    return mapTree(value, (node) => revived.get(node));
  }

  private markFor(value: object): Mark | undefined {
    if (typeof value === "function") return { kind: "function", id: this.lend(value as Callable) };
    if (value instanceof Promise) return { kind: "promise", id: this.follow(value) };
    if (!(value instanceof Error)) return undefined;
    const { name, message, stack } = value;
    return { kind: "error", name, message, stack, code: "code" in value ? value.code : undefined };
  }

  private revive(mark: Mark): unknown {
    if (mark.kind === "function") return this.borrow(mark.id);
    if (mark.kind === "promise") {
      const pending = Promise.withResolvers();
      this.awaited.set(mark.id, pending);
      return pending.promise;
    }
    const error = new Error(mark.message);
    if (mark.name !== error.name) error.name = mark.name;
    error.stack = mark.stack;
    return mark.code === undefined ? error : Object.assign(error, { code: mark.code });
  }

  private follow(promise: Promise<unknown>): number {
    const id = ++this.lastId;
    promise.then(
      (value) => this.signal({ type: "settle", id, outcome: this.outcomeOf(() => value) }),
      (error) => this.signal({ type: "settle", id, outcome: { ok: false, ...this.pack(error) } }),
    );
    return id;
  }

  /** The same function keeps its id, so that the other world can compare listeners. */
  private lend(callable: Callable): number {
    const id = this.lentIds.get(callable) ?? ++this.lastId;
    this.lentIds.set(callable, id);
    this.lent.set(id, callable);
    return id;
  }

  private borrow(id: number): Callable {
    const known = this.borrowed.get(id)?.deref();
    if (known) return known;
    const callable: Callable = (...args) => this.call(id, args);
    this.borrowed.set(id, new WeakRef(callable));
    this.unused.register(callable, id);
    return callable;
  }

  private giveBack(id: number): void {
    const borrowedAgain = this.borrowed.get(id)?.deref() !== undefined;
    if (borrowedAgain) return;
    this.borrowed.delete(id);
    this.signal({ type: "release", id });
  }
}

/** Copies arrays and records, putting in what `replace` answers for a node. Bytes, files and dates stay as they are. */
function mapTree(value: unknown, replace: (node: object) => unknown, depth = 0): unknown {
  if (value === null || (typeof value !== "object" && typeof value !== "function")) return value;
  if (depth > MAX_DEPTH) throw new TypeError("A circular value can't pass between the page and its bridge");
  const replacement = replace(value);
  if (replacement !== undefined) return replacement;
  if (Array.isArray(value)) return value.map((item) => mapTree(item, replace, depth + 1));
  if (!isRecord(value)) return value;
  const copy: Record<string, unknown> = { ...value };
  for (const key of Object.keys(copy)) copy[key] = mapTree(copy[key], replace, depth + 1);
  return copy;
}

function survivesJson(value: unknown): boolean {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value) && !Object.is(value, -0);
  // Spread, so that a hole counts as undefined.
  if (Array.isArray(value)) return [...value].every(survivesJson);
  return isRecord(value) && Object.values(value).every(survivesJson);
}

function isRecord(value: unknown): value is object {
  return Object.prototype.toString.call(value) === "[object Object]";
}
