import { setTimeout as pause } from "node:timers/promises";
import { WM_HINTS, XServer } from "./XServer.ts";

const [FOCUS_IN, FOCUS_OUT, CLIENT_MESSAGE] = [9, 10, 33];
const NOT_FROM_A_NEIGHBOUR = 3;
const TO_WINDOW_MANAGER = 0x180000;
const [ASKED_BY_PERSON, ABOVE] = [2, 0];
const HAS_INPUT_HINT = 1;
const HINTS = 9;
const MOST_LOOKS = 40;
/** The person is asked for by a program of its own, and nothing else happens until they are there. */
const MOST_LOOKS_FOR_PERSON = 400;
/** Shorter than a key is held, so that hardly a letter gets lost. */
const LOOK_PAUSE_MS = 5;

/** The processes of the browsers to which the person is just coming. */
const comingTo = new Set<number>();
/** What is being done in place, and whether the person has come there meanwhile. */
const works = new Set<{ pid: number; hasPerson: boolean }>();

export interface KeptBrowser {
  pid: number;
  env: NodeJS.ProcessEnv;
  /** Resolves when the browser has taken notice of what it was sent before. */
  settle(): Promise<unknown>;
}

/**
 * Does what would bring the browser's windows to the front, and the keyboard with them, though the person works in
 * another: a mouse press does so, and a new tab. Where there is no X server, the work is done as it is.
 */
export async function keepWindowsInPlace<Result>(
  browser: KeptBrowser,
  work: () => Promise<Result>,
  mayHaveComeUp = false,
): Promise<Result> {
  const desktop = await Desktop.of(browser.env);
  if (!desktop) return work();
  const [stacking, inFront] = [await desktop.windows(), await desktop.active()];
  const all = await desktop.windowsOf(browser.pid);
  const windows = all.filter((window) => window !== inFront);
  // Of two windows in one browser, it has to know the one in which the person is.
  const isElsewhere = windows.length === all.length;
  if (windows.length === 0) return await work();
  const usedAt = await Promise.all(windows.map((window) => desktop.usedAt(window)));
  const known = new Set(stacking);
  let inUse = inFront;
  let hasStrayed = false;
  const own = { pid: browser.pid, hasPerson: comingTo.has(browser.pid) };
  works.add(own);
  /** What a page opens for itself gets the keyboard from the window manager. */
  const giveBack = async () => {
    const active = await desktop.active();
    if (!active || active === inUse) return;
    const isOpened = !own.hasPerson && (mayHaveComeUp || !known.has(active));
    if (inUse && isOpened && (await desktop.windowsOf(browser.pid)).includes(active)) {
      hasStrayed ||= windows.includes(active);
      // From now on it is there because the person has chosen it.
      known.add(active);
      await desktop.activate(inUse);
    } else inUse = active;
  };
  try {
    // A browser that believes that it has the keyboard doesn't ask for it. For a new tab it does all the same.
    for (const window of windows) {
      if (isElsewhere) desktop.tellFocus(window, FOCUS_IN);
      await desktop.takeKeys(window, own.hasPerson);
    }
    await browser.settle();
    const working = work();
    const isOver = working.then(
      () => true,
      () => true,
    );
    while (!(await Promise.race([isOver, pause(LOOK_PAUSE_MS)]))) await giveBack();
    return await working;
  } finally {
    await browser.settle().catch(() => {});
    for (const [place, window] of windows.entries()) {
      await desktop.takeKeys(window, true);
      // The person has pressed something there meanwhile, and would have been given the keyboard.
      const pressedAt = await desktop.usedAt(window);
      const isLast = !inUse || (pressedAt ?? 0) > ((await desktop.usedAt(inUse)) ?? 0);
      if (!hasStrayed && pressedAt !== usedAt[place] && isLast) {
        inUse = window;
        await desktop.activate(window);
      } else if (isElsewhere && window !== (await desktop.active())) desktop.tellFocus(window, FOCUS_OUT);
    }
    await giveBack();
    const now = await desktop.windows();
    const hasComeOver = (window: number, other: number) =>
      window !== inUse &&
      now.indexOf(window) > now.indexOf(other) &&
      // It may have been raised before we looked.
      (other === inUse || stacking.indexOf(window) < stacking.indexOf(other));
    const covered = stacking.findIndex((other) => windows.some((window) => hasComeOver(window, other)));
    // As they lay before.
    if (covered >= 0) for (const other of [...stacking.slice(covered), inUse]) if (other) desktop.raise(other);
    // What was only sent has arrived when a question is answered.
    await desktop.active();
    works.delete(own);
  }
}

/**
 * The same while a page opens something by itself, such as a tab or a question: that may have come up already. Whoever is in
 * this browser stays there.
 */
export async function keepWindowsBehind(browser: KeptBrowser, opening: () => Promise<unknown>): Promise<void> {
  const desktop = await Desktop.of(browser.env);
  const inFront = await desktop?.active();
  if (!desktop || !inFront || (await desktop.windowsOf(browser.pid)).includes(inFront)) return;
  await keepWindowsInPlace(browser, opening, true);
}

/** For the person, who wants to go there, also while its windows are kept in place. */
export async function letPersonCome(pid: number, env: NodeJS.ProcessEnv, come: () => Promise<void>): Promise<void> {
  const desktop = await Desktop.of(env);
  if (!desktop) return come();
  comingTo.add(pid);
  for (const work of works) work.hasPerson ||= work.pid === pid;
  try {
    const windows = await desktop.windowsOf(pid);
    for (const window of windows) await desktop.takeKeys(window, true);
    await come();
    await desktop.untilActive(windows, MOST_LOOKS_FOR_PERSON);
  } finally {
    comingTo.delete(pid);
  }
}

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
    return new Desktop(server, Object.fromEntries(atoms) as Record<(typeof ATOMS)[number], number>);
  }

  private constructor(
    private readonly server: XServer,
    private readonly atoms: Record<(typeof ATOMS)[number], number>,
  ) {}

  /** From the lowest to the highest. */
  windows(): Promise<number[]> {
    return this.server.property(this.server.root, this.atoms._NET_CLIENT_LIST_STACKING);
  }

  async active(): Promise<number | undefined> {
    return (await this.server.property(this.server.root, this.atoms._NET_ACTIVE_WINDOW))[0];
  }

  async windowsOf(pid: number): Promise<number[]> {
    const windows = await this.windows();
    const pids = await Promise.all(windows.map((window) => this.server.property(window, this.atoms._NET_WM_PID)));
    return windows.filter((_window, place) => pids[place]?.[0] === pid);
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
    this.ask(window, this.atoms._NET_ACTIVE_WINDOW, [ASKED_BY_PERSON]);
    await this.untilActive([window]);
  }

  async untilActive(windows: number[], mostLooks = MOST_LOOKS): Promise<void> {
    for (let look = 0; look < mostLooks && !windows.includes((await this.active()) ?? 0); look++)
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
