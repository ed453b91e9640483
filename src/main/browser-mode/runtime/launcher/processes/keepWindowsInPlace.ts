import { setTimeout as pause } from "node:timers/promises";
import { WM_HINTS, WM_TRANSIENT_FOR, XServer } from "./XServer.ts";

const [FOCUS_IN, FOCUS_OUT, PROPERTY_CHANGED, CLIENT_MESSAGE] = [9, 10, 28, 33];
const NOT_FROM_A_NEIGHBOUR = 3;
const TO_WINDOW_MANAGER = 0x180000;
/** What is sent to the window manager comes to whoever has asked for this. */
const SENT_TO_WINDOW_MANAGER = 0x80000;
const PROPERTY_CHANGES = 0x400000;
const SENT = 0x80;
const [ASKED_BY_PROGRAM, ASKED_BY_PERSON, ABOVE] = [1, 2, 0];
/** In a place that means nothing, by which we know our own requests. */
const ASKED_BY_US = 0x4b6f7276;
const HAS_INPUT_HINT = 1;
const HINTS = 9;
const MOST_LOOKS = 40;
/** Shorter than a key is held, so that hardly a letter gets lost. */
const LOOK_PAUSE_MS = 5;
const ORDER_PAUSE_MS = 30;
/** From when the person lets go of the keys until the chosen window is in front. */
const ARRIVAL_MS = 100;
const [ALT, SUPER] = [8, 64];

/** The browsers whose windows are being kept in place, by process. */
const kept = new Map<number, KeptWindows>();

export interface KeptBrowser {
  pid: number;
  env: NodeJS.ProcessEnv;
  /** Resolves when the browser has taken notice of what it was sent before. */
  settle(): Promise<unknown>;
}

/**
 * Does what would bring the browser's windows to the front, and the keyboard with them, though the person works in
 * another: a mouse press does so, and a new tab. Where there is no X server, the work is done as it is. `inUse` is the
 * window in which the person is, by default the one that has the keyboard.
 */
export async function keepWindowsInPlace<Result>(
  browser: KeptBrowser,
  work: () => Promise<Result>,
  inUse?: number,
): Promise<Result> {
  const desktop = await Desktop.of(browser.env);
  if (!desktop) return work();
  const last = kept.get(browser.pid);
  // What has just opened may have the keyboard by the time that we get an answer.
  const windows = last?.isInUse ? last : new KeptWindows(desktop, browser, last?.over, inUse ?? desktop.inFront);
  kept.set(browser.pid, windows);
  return windows.during(work);
}

/**
 * The same while a page opens something by itself, such as a tab or a question. Whoever is in this browser may have opened
 * that, unless the agent is at work there.
 */
export async function keepWindowsBehind(browser: KeptBrowser, opening: () => Promise<unknown>): Promise<void> {
  const windows = kept.get(browser.pid);
  if (windows?.isInUse) return void (await windows.during(opening));
  const desktop = await Desktop.of(browser.env);
  if (!desktop) return;
  // A browser tells of what opens before it asks for the keyboard, but may have that by the time that we get an answer.
  const { inFront } = desktop;
  const [active, ofBrowser] = await Promise.all([desktop.active(), desktop.anyWindowOf(browser.pid)]);
  const inUse = [inFront, active].find((window) => window && !desktop.isOfSameProgram(window, ofBrowser));
  if (inUse) await keepWindowsInPlace(browser, opening, inUse);
}

/**
 * One browser's windows while the agent works there. None but the one in which the person is takes any keys, and what comes
 * up all the same goes back at the next look. The person goes to another by clicking in it, in the task bar, or by Alt+Tab.
 */
class KeptWindows {
  /** Resolves when they are as any others again. */
  readonly over: Promise<void>;
  private readonly begun: Promise<unknown>;
  private works = 0;
  /** Any window of the browser, by which its others are known. */
  private ofBrowser = 0;
  /** From the lowest to the highest. */
  private order: number[] = [];
  /** Those that take no keys, and until when each may have got some by mistake. One that is still to be shown has no time. */
  private readonly quiet = new Map<number, number | undefined>();
  /** When we last asked for the order to be as before. */
  private askedAt = 0;
  /** While the person is going to another window, any may take the keys. */
  private freeUntil = 0;
  /** The windows to which those belong in which the person has been, such as a file chooser. */
  private readonly owners = new Map<number, number>();
  /** The person's last choice of a window that we have followed. */
  private followed: Desktop["chosen"];

  constructor(
    private readonly desktop: Desktop,
    private readonly browser: KeptBrowser,
    before: Promise<void> = Promise.resolve(),
    /** The window in which the person is, of whatever program. By default the one that has the keyboard. */
    private inUse?: number,
  ) {
    this.followed = desktop.chosen;
    const begun = before.then(() => this.begin());
    // What opens meanwhile is found at once, though the browser is busy with that.
    this.over = begun.then(() => this.run()).catch(() => {});
    this.begun = begun.then(() => browser.settle()).catch(() => {});
  }

  get isInUse(): boolean {
    return this.works > 0;
  }

  async during<Result>(work: () => Promise<Result>): Promise<Result> {
    this.works++;
    try {
      await this.begun;
      return await work();
    } finally {
      this.works--;
      if (!this.isInUse) await this.over;
    }
  }

  private async begin(): Promise<void> {
    const { desktop, browser } = this;
    const questions = [desktop.windows(), desktop.active(), desktop.anyWindowOf(browser.pid)] as const;
    const [order, active, ofBrowser] = await Promise.all(questions);
    this.order = order;
    this.inUse ??= active;
    this.ofBrowser = ofBrowser;
    await this.look();
  }

  private async run(): Promise<void> {
    while (this.isInUse) {
      await this.look();
      await pause(LOOK_PAUSE_MS);
    }
    await this.browser.settle().catch(() => {});
    await this.look();
    for (const window of this.quiet.keys()) await this.takeKeys(window);
    // What was only sent has arrived when a question is answered, and we have heard of what was chosen before.
    await this.desktop.active();
    await this.follow();
    if (kept.get(this.browser.pid) === this) kept.delete(this.browser.pid);
  }

  private async look(): Promise<void> {
    const { desktop, quiet, ofBrowser, inUse = 0 } = this;
    const questions = [
      desktop.ownerOf(inUse),
      desktop.isSwitching(),
      desktop.active(),
      desktop.windows(),
      desktop.windowsLike(ofBrowser),
    ] as const;
    const [owner, isSwitching, active, order, windows] = await Promise.all(questions);
    if (await this.follow()) return this.look();
    if (owner) this.owners.set(inUse, owner);
    // Once that has closed, the window manager passes over its owner, which takes no keys.
    const left = order.includes(inUse) ? undefined : this.owners.get(inUse);
    if (left && quiet.has(left)) return this.goTo(left);
    if (isSwitching) this.freeUntil = performance.now() + ARRIVAL_MS;
    if (performance.now() < this.freeUntil) {
      for (const window of quiet.keys()) await this.takeKeys(window);
      this.inUse = active;
      return;
    }
    const others = windows.filter((window) => window !== this.inUse);
    // The window manager gives the keyboard to a new one as it shows it, unless that takes no keys by then.
    const awake = others.filter((window) => !quiet.has(window));
    await Promise.all(awake.map((window) => desktop.takeKeys(window, false)));
    for (const window of others) {
      const since = quiet.get(window);
      if (since === undefined) quiet.set(window, order.includes(window) ? this.notice(window) : undefined);
      // Without the keyboard it can only have been clicked.
      else if (isLater(await desktop.usedAt(window), since) && window !== (await desktop.active()))
        return this.goTo(window);
    }
    if (active && quiet.has(active) && this.inUse && order.includes(this.inUse)) {
      await desktop.activate(this.inUse);
      quiet.set(active, now());
    } else if (active) {
      this.inUse = active;
      if (quiet.has(active)) await this.takeKeys(active);
    }
    this.putBeneath(order);
  }

  /** The window manager gives no keys to a window that takes none, also when the person has chosen it. */
  private async follow(): Promise<boolean> {
    const { chosen } = this.desktop;
    if (!chosen || chosen === this.followed) return false;
    this.followed = chosen;
    await this.goTo(chosen.window);
    return true;
  }

  private async goTo(window: number): Promise<void> {
    const { desktop, ofBrowser } = this;
    this.inUse = window;
    if (this.quiet.has(window)) await this.takeKeys(window);
    await desktop.activate(window);
    // It may have got the keyboard just before we told it that it hasn't.
    if (desktop.isOfSameProgram(window, ofBrowser)) desktop.tellFocus(window, FOCUS_IN);
  }

  /** As they lay before. */
  private putBeneath(order: number[]): void {
    const { order: before, inUse } = this;
    const hasComeOver = (window: number, other: number) =>
      order.indexOf(window) > order.indexOf(other) &&
      (other === inUse || (before.includes(window) && before.indexOf(window) < before.indexOf(other)));
    const covered = before.findIndex((other) => [...this.quiet.keys()].some((window) => hasComeOver(window, other)));
    if (covered < 0) this.order = order;
    // It takes a moment. And some windows stay on top whatever they are asked.
    else if (performance.now() - this.askedAt > ORDER_PAUSE_MS) {
      for (const other of [...before.slice(covered), inUse]) if (other) this.desktop.raise(other);
      this.askedAt = performance.now();
    }
  }

  /** Gives from when on a press there is a new one. The person's last may still be waiting until the browser has time. */
  private notice(window: number): number {
    const { desktop, inUse, ofBrowser } = this;
    // A browser that believes that it has the keyboard doesn't ask for it. It has to know in which window the person is.
    if (!inUse || !desktop.isOfSameProgram(inUse, ofBrowser)) desktop.tellFocus(window, FOCUS_IN);
    return now();
  }

  private async takeKeys(window: number): Promise<void> {
    this.quiet.delete(window);
    await this.desktop.takeKeys(window, true);
    if (window !== (await this.desktop.active())) this.desktop.tellFocus(window, FOCUS_OUT);
  }
}

/** The X server's time, in milliseconds: it counts as the computer does. */
const now = () => Number(process.hrtime.bigint() / 1_000_000n) | 0;
/** It starts again from 0 after 50 days. */
const isLater = (time: number | undefined, other: number) => time !== undefined && ((time - other) | 0) > 0;

/** A window that has just opened may lie over the one that has the keyboard. The window manager deals with both in turn. */
export async function uncoverWindowInUse(env: NodeJS.ProcessEnv): Promise<void> {
  const desktop = await Desktop.of(env);
  const inFront = await desktop?.active();
  if (inFront) desktop?.raise(inFront);
}

const ATOMS = [
  "_NET_ACTIVE_WINDOW",
  "_NET_WM_PID",
  "_NET_CLIENT_LIST_STACKING",
  "_NET_RESTACK_WINDOW",
  "_NET_WM_USER_TIME",
  "WM_STATE",
] as const;

/** What a window manager tells, and what it can be asked for. */
class Desktop {
  private static readonly byName = new Map<string, Promise<Desktop | undefined>>();

  /** The connection stays: what a page opens is in front within a few milliseconds. */
  static async of(env: NodeJS.ProcessEnv): Promise<Desktop | undefined> {
    const { DISPLAY = "" } = env;
    const known = await Desktop.byName.get(DISPLAY);
    if (known && !known.server.isClosed) return known;
    const connecting = XServer.connect(env).then((server) => server && Desktop.on(server));
    Desktop.byName.set(DISPLAY, connecting);
    return connecting;
  }

  private static async on(server: XServer): Promise<Desktop> {
    const atoms = await Promise.all(ATOMS.map(async (name) => [name, await server.atom(name)] as const));
    const desktop = new Desktop(server, Object.fromEntries(atoms) as Record<(typeof ATOMS)[number], number>);
    server.listen(PROPERTY_CHANGES | SENT_TO_WINDOW_MANAGER, (event) => desktop.hear(event));
    await desktop.noteInFront();
    return desktop;
  }

  /** A window of each, by process. */
  private readonly browsers = new Map<number, number>();
  /** The window that has the keyboard, as far as we have heard. Undefined while another is just getting it. */
  inFront: number | undefined;
  /** Where the person last went by the task bar or the like. A browser that asks for the keyboard says that it's a program. */
  chosen?: { window: number };

  private constructor(
    private readonly server: XServer,
    private readonly atoms: Record<(typeof ATOMS)[number], number>,
  ) {}

  private hear(event: Buffer): void {
    if (event.readUInt32LE(8) !== this.atoms._NET_ACTIVE_WINDOW) return;
    const code = event.readUInt8() & ~SENT;
    if (code === PROPERTY_CHANGED) {
      this.inFront = undefined;
      void this.noteInFront();
    } else if (code === CLIENT_MESSAGE) {
      const [window, askedBy, mark] = [4, 12, 28].map((place) => event.readUInt32LE(place));
      if (!window || askedBy === ASKED_BY_PROGRAM || mark === ASKED_BY_US) return;
      this.inFront = window;
      this.chosen = { window };
    }
  }

  private async noteInFront(): Promise<void> {
    this.inFront = await this.active();
  }

  /** From the lowest to the highest. */
  windows(): Promise<number[]> {
    return this.server.property(this.server.root, this.atoms._NET_CLIENT_LIST_STACKING);
  }

  /** The window manager tells of it late, when keys have gone there already. The X server may name only a part of it. */
  async active(): Promise<number | undefined> {
    const { server, atoms } = this;
    const told = server.property(server.root, atoms._NET_ACTIVE_WINDOW);
    const focused = await server.focused();
    const isWindow = (await server.property(focused, atoms.WM_STATE)).length > 0;
    return isWindow ? focused : (await told)[0];
  }

  async windowsOf(pid: number): Promise<number[]> {
    const windows = await this.windows();
    const pids = await Promise.all(windows.map((window) => this.server.property(window, this.atoms._NET_WM_PID)));
    return windows.filter((_window, place) => pids[place]?.[0] === pid);
  }

  /** By it the browser's others are known. */
  async anyWindowOf(pid: number): Promise<number> {
    const window = this.browsers.get(pid) ?? (await this.windowsOf(pid))[0];
    if (window) this.browsers.set(pid, window);
    return window ?? 0;
  }

  /** Those of the same program, also the ones that are still to be shown. */
  async windowsLike(window: number): Promise<number[]> {
    const windows = await Promise.all([this.windows(), this.server.windowsIn(this.server.root)]);
    return [...new Set(windows.flat())].filter((other) => this.isOfSameProgram(other, window));
  }

  async ownerOf(window: number): Promise<number | undefined> {
    return (await this.server.property(window, WM_TRANSIENT_FOR))[0];
  }

  isOfSameProgram(window: number, other: number): boolean {
    return this.server.isOfSameProgram(window, other);
  }

  /** Whether the person holds a key with which windows are chosen, as in Alt+Tab. */
  async isSwitching(): Promise<boolean> {
    return ((await this.server.heldKeys()) & (ALT | SUPER)) !== 0;
  }

  /** When the person last pressed something in it. */
  async usedAt(window: number): Promise<number | undefined> {
    return (await this.server.property(window, this.atoms._NET_WM_USER_TIME))[0];
  }

  /** What the X server would tell the window. */
  tellFocus(window: number, code: number): void {
    const event = Buffer.from([code, NOT_FROM_A_NEIGHBOUR, 0, 0, 0, 0, 0, 0]);
    event.writeUInt32LE(window, 4);
    this.server.sendEvent(window, event);
  }

  async takeKeys(window: number, takesKeys: boolean): Promise<void> {
    const [flags = 0, , ...rest] = await this.server.property(window, WM_HINTS);
    const hints = Object.assign(Array<number>(HINTS).fill(0), [flags | HAS_INPUT_HINT, Number(takesKeys), ...rest]);
    this.server.setProperty(window, WM_HINTS, WM_HINTS, hints);
  }

  /** The agent's next click would otherwise still find the window before it in front, and take this one's keys away. */
  async activate(window: number): Promise<void> {
    this.ask(window, this.atoms._NET_ACTIVE_WINDOW, [ASKED_BY_PERSON, 0, 0, 0, ASKED_BY_US]);
    const { chosen } = this;
    for (let look = 0; look < MOST_LOOKS && this.chosen === chosen && (await this.active()) !== window; look++)
      await pause(LOOK_PAUSE_MS);
  }

  /**
   * Above all others. The keyboard stays where it is. To name a neighbour instead would end some window managers when that
   * has just closed.
   */
  raise(window: number): void {
    this.ask(window, this.atoms._NET_RESTACK_WINDOW, [ASKED_BY_PERSON, 0, ABOVE]);
  }

  private ask(window: number, message: number, values: number[]): void {
    const event = Buffer.alloc(32);
    event.writeUInt16LE(CLIENT_MESSAGE | (32 << 8));
    for (const [place, value] of [window, message, ...values].entries()) event.writeUInt32LE(value, 4 + place * 4);
    this.server.sendEvent(this.server.root, event, TO_WINDOW_MANAGER);
  }
}
