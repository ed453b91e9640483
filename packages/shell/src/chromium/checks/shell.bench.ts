/*
 * Builds one application and returns a flat list of figures, each a median beside a yardstick
 * taken in the same run. Starts and memory are compared with a bare browser on the same page,
 * messages with a loopback WebSocket echo. Start rounds run headless and, if the screen tools are
 * installed, again on a display; message timing comes last. What cannot be measured becomes NaN,
 * and `median` passes it on, so a spoiled figure never looks like a real one.
 */
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocketServer } from "ws";
import { childEnvironment } from "../../app/environment.ts";
import { processFamily } from "../../testing/real/processFamily.ts";
import { ChromiumProcess } from "../ChromiumProcess.ts";
import { findChromium } from "../findChromium.ts";
import type { Api } from "./bridge.fixture.ts";
import { buildCheckApp } from "./checkApp.fixture.ts";
import { startDisplay } from "./display.fixture.ts";

declare const api: Api;

type Built = Awaited<ReturnType<typeof buildCheckApp>>;
type Start = { ms: number; megabytes: number };

const STARTS = 5;
const SETTLE_MS = 2000;
/** The unit of the times in /proc, fixed for every Linux program. */
const TICKS_PER_SECOND = 100;
const BARE = "the same browser, empty page";
const SOCKET = "loopback WebSocket";

export default async function measure() {
  const built = await buildCheckApp();
  // All three tools are needed. If one is missing, `display` stays undefined and only the headless
  // starts and the messages are measured.
  const hasScreenTools = ["Xvfb", "openbox", "wmctrl"].every((tool) => existsSync(`/usr/bin/${tool}`));
  const display = hasScreenTools ? await startDisplay() : undefined;
  try {
    return [
      ...(await measureStarts(built, undefined)),
      ...(display ? await measureStarts(built, display.name) : []),
      ...(await measureMessages(built)),
    ];
  } finally {
    await display?.stop();
    built.remove();
  }
}

async function measureStarts(built: Built, display: string | undefined) {
  const [ours, bare]: [Start[], Start[]] = [[], []];
  // Both kinds start in each round, so a slow drift of the machine touches both. The odd count
  // makes the median a value that was really measured.
  for (let round = 0; round < STARTS; round++) {
    ours.push(await startShell(built, display));
    bare.push(await startBareBrowser(`file://${built.folder}/pages/painted.html`, display));
  }
  const figure = (what: string, key: keyof Start, unit: string, goal: number) => {
    const of = (starts: Start[]) => median(starts.map((start) => start[key]));
    const where = display ? "on a screen" : "headless";
    return { what: `${what}, ${where}`, value: of(ours), unit, yardstick: { what: BARE, value: of(bare) }, goal };
  };
  return [
    figure("shell: start to painted page", "ms", "ms", 1.5),
    figure("shell: memory with one window", "megabytes", "MB", 1.4),
  ];
}

async function startShell(built: Built, display: string | undefined): Promise<Start> {
  // Taken before the launch, so the whole start counts. `firstPaint` answers in milliseconds since
  // the epoch, as Date.now() does: began 1000, painted at 1420, gives 420.
  const began = Date.now();
  const app = await built.launch({ args: ["--page=painted.html"], display });
  try {
    const ms = (await app.page.evaluate(firstPaint)) - began;
    // Memory is read only after this pause, and the process ids are asked for then, so processes
    // that came after the paint are counted too.
    await sleep(SETTLE_MS);
    return { ms, megabytes: megabytesOf(app.processIds()) };
  } finally {
    await app.stop();
  }
}

export async function startBareBrowser(url: string, display?: string): Promise<Start> {
  return withBareBrowser(url, display, async (ms, processIds) => ({ ms, megabytes: megabytesOf(processIds()) }));
}

/** `use` is called with the time until the page was painted, some seconds later. */
export async function withBareBrowser<Figures>(
  url: string,
  display: string | undefined,
  use: (ms: number, processIds: () => number[]) => Promise<Figures>,
): Promise<Figures> {
  // A new home for each start, so no profile of an earlier run can speed this one up.
  const home = mkdtempSync(join(tmpdir(), "bare-browser-"));
  const env = childEnvironment({ PATH: process.env.PATH, HOME: home, DISPLAY: display });
  const binary = join(home, "chromium");
  // With Chromium's own features: what it saves to leave some out is our gain, not the yardstick's.
  writeFileSync(binary, `#!/bin/sh\nexec '${findChromium(env)}' "$@" --enable-features=\n`, { mode: 0o700 });
  // After the wrapper script is written, so that preparing the files does not count as starting.
  const began = Date.now();
  const chromium = await ChromiumProcess.launch({
    binary,
    profileDir: join(home, "profile"),
    windowClass: "Bare",
    env,
  });
  try {
    const { browser } = chromium.pipe;
    // The listener is in place before auto-attach is switched on, so the page cannot be missed.
    // Other kinds of target are passed over, and later pages change nothing, since a promise
    // resolves once.
    const opened = new Promise<string>((resolve) => {
      browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
        if (targetInfo.type === "page") resolve(sessionId);
      });
    });
    // `flatten` lets sessions share the one connection, told apart by `sessionId`. Nothing is held
    // at its start, which would falsify the time.
    await browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
    chromium.openWindow(url);
    const sessionId = await opened;
    // Asked late: the page knows when it was painted, and until then it is left alone.
    await sleep(SETTLE_MS);
    // The function travels as source text, so `firstPaint` may use only names that exist in the
    // page. `awaitPromise` makes the result the number and not the promise.
    const { result } = await chromium.pipe
      .session(sessionId)
      .send("Runtime.evaluate", { expression: `(${firstPaint})()`, awaitPromise: true });
    return await use(Number(result.value) - began, () => processFamily(home));
  } finally {
    // The browser has to end before its home is deleted. The retries cover files that are still
    // busy for a moment.
    await chromium.close();
    rmSync(home, { recursive: true, maxRetries: 5 });
  }
}

/** Runs in the page. */
function firstPaint(): Promise<number> {
  return new Promise((resolve) => {
    const tell = (list: PerformanceObserverEntryList) =>
      resolve(performance.timeOrigin + (list.getEntries()[0]?.startTime ?? Number.NaN));
    // `buffered` also hands over paints from before the observer existed, without which a late
    // question would never be answered.
    new PerformanceObserver(tell).observe({ type: "paint", buffered: true });
  });
}

/**
 * Shared pages count by their share, so that the sum is what the processes take together. Any other Chromium takes its
 * share of the program too: beside one there is no figure. `family` are all processes of the same application.
 */
export function megabytesOf(pids: number[], family = pids): number {
  const others = othersWithTheBrowserOf(family);
  if (others.length > 0) {
    console.log(`Another Chromium is running (process ${others[0]}), which would change how much memory is ours.`);
    return Number.NaN;
  }
  // A file without a Pss line gives NaN, which spoils the sum visibly. The values are in kB:
  // 102400 and 51200 make 150 MB.
  const kilobytes = (pid: number) =>
    Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))?.[1]);
  return pids.reduce((sum, pid) => sum + kilobytes(pid), 0) / 1024;
}

function othersWithTheBrowserOf(pids: number[]): number[] {
  const browserOf = (pid: number) => {
    try {
      // Only the last part of the path counts: /opt/x/chrome matches, /opt/chrome/node does not.
      // Comparing whole paths lets a browser installed elsewhere run beside ours.
      return /^.*\/chrom[^/]*$/.exec(readlinkSync(`/proc/${pid}/exe`))?.[0];
    } catch {
      // It has just ended, or is another user's.
      return undefined;
    }
  };
  const ours = new Set(pids.flatMap((pid) => browserOf(pid) ?? []));
  // Names in /proc that are not numbers become NaN and drop out at `pid &&`.
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => pid && !pids.includes(pid) && ours.has(browserOf(pid) ?? ""));
}

/** Processor time of these processes and of the children that they have outlived. */
export function processorSecondsOf(pids: number[]): number {
  const ticks = (pid: number) => {
    const line = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The program's name stands in parentheses and may hold spaces or a ")", so counting starts
    // after the last one. Index 0 is then the third field, and 11 to 14 are user and system time,
    // first its own, then that of ended children. 250 ticks are 2.5 seconds.
    const fields = line.slice(line.lastIndexOf(")") + 2).split(" ");
    return fields.slice(11, 15).reduce((sum, field) => sum + Number(field), 0);
  };
  return pids.reduce((sum, pid) => sum + ticks(pid), 0) / TICKS_PER_SECOND;
}

async function measureMessages(built: Built) {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  // Sent back as text, so that the page gets a string, as it sent one, and not a Blob.
  server.on("connection", (socket) => socket.on("message", (data) => socket.send(data, { binary: false })));
  await once(server, "listening");
  const app = await built.launch({ args: ["--page=painted.html"] });
  try {
    await app.page.waitFor("h1");
    await app.inMain((main) => void main.connectHelper());
    await sleep(SETTLE_MS);
    const [small, large] = await app.page.evaluate(
      timeEchoes,
      `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    );
    // If the page gave no times, `of` falls back to an empty list and the value is NaN. The 1 MB
    // rows carry no goal.
    const figure = (what: string, times: typeof small, way: "request" | "port", goal?: number) => {
      const of = (rounds: number[] = []) => median(rounds);
      return { what, value: of(times?.[way]), unit: "ms", yardstick: { what: SOCKET, value: of(times?.socket) }, goal };
    };
    return [
      figure("shell: request and answer, 1 kB", small, "request", 3),
      figure("shell: port message to a helper and back, 1 kB", small, "port", 2.2),
      figure("shell: request and answer, 1 MB", large, "request"),
      figure("shell: port message to a helper and back, 1 MB", large, "port"),
    ];
  } finally {
    await app.stop();
    server.close();
  }
}

/** Runs in the page. The three ways take turns, so that a busy moment of the machine hits them alike. */
async function timeEchoes(address: string) {
  // One slot for the answers of both the socket and the port. It works only while a single message
  // is under way, which the `await` on each echo ensures.
  let answered = (_message: unknown) => {};
  const socket = new WebSocket(address);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  socket.addEventListener("message", ({ data }) => answered(data));
  const post = await api.openPort(
    (message) => answered(message),
    () => {},
  );
  // The slot is filled before sending, so even an immediate answer finds its receiver.
  const echoOver = (send: (text: string) => void) => (text: string) =>
    new Promise((resolve) => {
      answered = resolve;
      send(text);
    });
  const ways = {
    socket: echoOver((text) => socket.send(text)),
    request: (text: string) => api.request("echo", text),
    port: echoOver(post),
  };

  // Each entry is the mean of `echoes` round trips, since one small message is too short for the
  // page's clock: 50 echoes in 10 ms count as 0.2 ms.
  const time = async (length: number, echoes: number) => {
    const times = { socket: [] as number[], request: [] as number[], port: [] as number[] };
    const text = "x".repeat(length);
    for (let round = 0; round < 31; round++) {
      for (const way of ["socket", "request", "port"] as const) {
        const began = performance.now();
        for (let echo = 0; echo < echoes; echo++) await ways[way](text);
        times[way].push((performance.now() - began) / echoes);
      }
    }
    return times;
  };
  return [await time(1024, 50), await time(2 ** 20, 1)];
}

/**
 * NaN is caught first, because sorting with it gives no dependable order. An empty list gives NaN,
 * an even count the upper middle: [1, 2, 3, 4] gives 3.
 */
export function median(values: number[]): number {
  if (values.some(Number.isNaN)) return Number.NaN;
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}
