/*
 * Measures how much a long chat thread slows the application down, compared with a short or a new
 * one. A first launch signs in and writes three sessions of different length; a second launch in
 * the same home opens them and takes the times. The timing functions run inside the page, so the
 * way between test and page isn't counted. The result is a list of figures in milliseconds, each
 * with a yardstick and a goal.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { median } from "es-toolkit";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";
import { ASSISTANT, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { writeLongSession } from "./writeLongSession.ts";

const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
const THREAD = "[data-slot=thread]";
const ROUNDS = 3;
const STREAM_MS = 3000;
/**
 * The keys are also the words from which the sessions' titles and the texts of their turns are
 * made, such as "Long 1" to "Long 500".
 */
const TURNS = { Tiny: 1, Short: 20, Long: 500 };

type Session = keyof typeof TURNS;

const rowOf = (session: Session) => `nav li button[title="${session} 1"]`;

export default async function measure() {
  const services = await startLocalServices();
  const home = mkdtempSync(join(tmpdir(), "korvane-home-"));
  services.patchState({ visitor: { account: "a1", company: "c1" } });

  /** The sessions are written by an agent that doesn't pause, and streamed by one that does. */
  async function inApp<Result>(speed: string, work: (page: TestPage) => Promise<Result>): Promise<Result> {
    const app = await launchApp(MAIN_SCRIPT, {
      home,
      env: { ...services.env, KORVANE_AGENT_SPEED: speed },
      state: { secureStorage: true },
    });
    try {
      const result = await work(app.test.page());
      // Quits in order only after success. The stop below runs in either case, so a failed
      // measurement leaves no application behind.
      await app.quit();
      return result;
    } finally {
      await app.stop();
    }
  }

  try {
    await inApp("0", async (page) => {
      await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
      await page.waitFor(MESSAGE_FIELD);
      for (const [word, turnCount] of Object.entries(TURNS)) await writeLongSession(page, word, turnCount);
    });
    // The await matters: without it the finally block would close the services and remove the home
    // while the application is still being measured.
    return await inApp("1", figuresIn);
  } finally {
    await services.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function figuresIn(page: TestPage) {
  await page.waitFor(MESSAGE_FIELD);
  await page.resize(1540, 900);
  // Openings are measured before the streaming, which adds further messages to the long session.
  const opening = { Short: [] as number[], Long: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    // Short and long take turns, so that a machine that gets slower or faster affects both alike.
    for (const session of ["Short", "Long"] as const) {
      // Nothing is cached after a reload; the tiny session loads the code.
      await page.reload();
      await open(page, "Tiny");
      opening[session].push(await open(page, session));
    }
  }

  const piece = { fresh: [] as number[], long: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    await page.click(`${ASSISTANT} button[aria-label="New session"]`);
    piece.fresh.push(await costOfPiece(page));
    await page.click(rowOf("Long"));
    // Lets the work of opening the session die down, so that it isn't charged to the streamed
    // text.
    await sleep(3000);
    piece.long.push(await costOfPiece(page));
  }
  // The closing quotation mark keeps "Long 10" or "Long 100" from passing for the first turn.
  await waitUntil("the first turn", () => page.evaluate(scrollUpTo, THREAD, "“Long 1”"));
  // Far beyond the end; the browser stops at the last possible position.
  await page.evaluate((thread: string) => document.querySelector(thread)?.scrollTo({ top: 1e9 }), THREAD);
  const allDrawn = await costOfPiece(page);

  const inNewSession = { what: "in a new session", value: median(piece.fresh) };
  return [
    {
      what: "thread: from the click on a session of 500 turns until its end shows",
      value: median(opening.Long),
      unit: "ms",
      yardstick: { what: "20 turns", value: median(opening.Short) },
      goal: 3,
    },
    {
      what: "thread: the page's work for a piece of streamed text, after 500 turns",
      value: median(piece.long),
      unit: "ms",
      yardstick: inNewSession,
      goal: 1.5,
    },
    {
      what: "thread: the same once all 500 have been scrolled through",
      value: allDrawn,
      unit: "ms",
      yardstick: inNewSession,
      goal: 1.5,
    },
  ];
}

async function open(page: TestPage, session: Session): Promise<number> {
  await page.pointOf(rowOf(session));
  // The pause keeps work left over from the previous step out of the time.
  await sleep(1000);
  return page.evaluate(timeOpening, rowOf(session), THREAD, `“${session} ${TURNS[session]}”`);
}

/**
 * Sends a message, measures in the midst of the answer, then stops it. Waiting for the Send button
 * leaves the composer idle for the next call.
 */
async function costOfPiece(page: TestPage): Promise<number> {
  await sendFromComposer(page, "slow");
  await page.waitFor(`${ASSISTANT} button[aria-label="Stop"]`);
  await sleep(1000);
  const cost = await page.evaluate(timePieces, STREAM_MS);
  await page.click(`${ASSISTANT} button[aria-label="Stop"]`);
  await page.waitFor(`${ASSISTANT} button[aria-label="Send"]`);
  return cost;
}

/** Runs in the page. Until the frame after the one that drew the text. */
async function timeOpening(row: string, thread: string, text: string): Promise<number> {
  const start = performance.now();
  document.querySelector<HTMLElement>(row)?.click();
  // Looks once per frame and has no time limit of its own.
  while (!document.querySelector(thread)?.textContent?.includes(text)) await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  return performance.now() - start;
}

/** Runs in the page. A message that goes round and round is held up by all else that the page does, layout and paint too. */
async function timePieces(forMs: number): Promise<number> {
  let pieces = 0;
  const stop = window.agentAPI.chat.onEvent(({ event }) => {
    if (event.type === "TEXT_MESSAGE_CONTENT") pieces += 1;
  });
  const { port1, port2 } = new MessageChannel();
  const end = performance.now() + forMs;
  let busyMs = 0;
  while (performance.now() < end) {
    const sent = performance.now();
    await new Promise((resolve) => {
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
    const took = performance.now() - sent;
    // Trips of up to 0.25 ms count as idle. Of trips of 0.1, 0.2 and 12 ms only the last is added,
    // in full.
    if (took > 0.25) busyMs += took;
  }
  stop();
  // With 200 ms of work and 40 pieces this gives 5 ms. It needs a running stream: with no pieces
  // there is no finite result.
  return busyMs / pieces;
}

/** Runs in the page, for a few seconds at most. */
async function scrollUpTo(thread: string, text: string): Promise<boolean> {
  const scroller = document.querySelector(thread);
  for (let frame = 0; frame < 20; frame++) {
    // Repeated in each frame, because turns drawn above can move the start away again. If 20
    // frames don't suffice, the caller's waitUntil calls once more.
    scroller?.scrollTo({ top: 0 });
    await new Promise(requestAnimationFrame);
  }
  return scroller?.textContent?.includes(text) ?? false;
}
