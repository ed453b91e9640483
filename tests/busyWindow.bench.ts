/*
 * Measures how late a chat's text appears in the thread, alone and while other sessions stream
 * too. `measure` signs in, creates the other sessions, then alternates both kinds of round and
 * reports the median of each. `timeLateness` starts the streams for one round and averages what
 * `watchParagraphs` records in the page, where chat events are matched with changes to the thread.
 */
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chatRequest } from "@korvane/agent-core/testing";
import { startLocalServices } from "@korvane/local-services";
import type { ChatEventMessage, ChatSessionSummary } from "@korvane/protocol";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { mean, median } from "es-toolkit";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";
import { ASSISTANT, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";

const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
const OTHER_SESSIONS = 9;
const STREAM_MS = 5_000;
const ROUNDS = 3;
/** The scripted model then sends a little over 200 pieces a second. */
const SPEED = "0.14";

/** The other sessions have been open in this window, so it folds their events, and its session list shows them. */
export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: { ...services.env, KORVANE_AGENT_SPEED: SPEED } });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.waitFor(MESSAGE_FIELD);
    await page.resize(1600, 900);
    const others: string[] = [];
    // One after another, because `sendInNewSession` recognises its session as the one that wasn't
    // listed before. Two at once could be mixed up.
    while (others.length < OTHER_SESSIONS) others.push(await sendInNewSession(page, "fail"));

    const [alone, amongOthers]: [number[], number[]] = [[], []];
    // Taking turns spreads any gradual change in the machine's speed over both series.
    for (let round = 0; round < ROUNDS; round++) {
      alone.push(await timeLateness(page, []));
      amongOthers.push(await timeLateness(page, others));
    }
    return [
      {
        what: `chat: from the agent to the thread, while ${OTHER_SESSIONS} other sessions stream 200 pieces a second each`,
        value: median(amongOthers),
        unit: "ms",
        yardstick: { what: "alone", value: median(alone) },
        goal: 1.5,
      },
    ];
  } finally {
    // The application stops before the services that it talks to.
    await app.stop();
    await services.close();
  }
}

async function sendInNewSession(page: TestPage, text: string): Promise<string> {
  const listed = async (): Promise<ChatSessionSummary[]> => (await page.call("agentAPI.chat.getSessionList")).items;
  const known = (await listed()).map(({ sessionId }) => sessionId);
  await page.click(`${ASSISTANT} button[aria-label="New session"]`);
  await sendFromComposer(page, text);
  return waitUntil(
    "the session",
    async () => (await listed()).find(({ sessionId }) => !known.includes(sessionId))?.sessionId,
  );
}

async function timeLateness(page: TestPage, others: string[]): Promise<number> {
  const open = await sendInNewSession(page, "slow");
  // Requested by a direct call and not through the composer, so the window keeps showing the
  // measured session.
  for (const sessionId of others) await page.call("agentAPI.chat.request", chatRequest("slow", { sessionId }));
  const lateness = mean(await page.evaluate(watchParagraphs, open, STREAM_MS));
  // Stops every stream and then waits a second, so that leftover events don't weigh on the next
  // round.
  for (const id of [open, ...others])
    await page.call("agentAPI.control", { resource: "session", action: "stop", params: { id } });
  await sleep(1_000);
  return lateness;
}

/** Runs in the page. For each paragraph, the time from its event's making until its first words are in the thread. */
async function watchParagraphs(openSessionId: string, durationMs: number): Promise<number[]> {
  const awaited: { words: string; madeAt: number }[] = [];
  const lateness: number[] = [];
  const stopListening = Object(window).agentAPI.chat.onEvent(({ sessionId, event, timestamp }: ChatEventMessage) => {
    if (sessionId !== openSessionId || event.type !== "TEXT_MESSAGE_CONTENT") return;
    // A heading may be split over pieces, so the search reaches 8 characters back before the
    // newest one. If "2:" completes "Day 12:", the heading is found, and the text before that
    // piece ends in "Day 1", so it is new. When " Sun" follows, the heading is found again, but
    // the earlier text already holds it and it isn't queued twice.
    const [words] = /Day \d+:/.exec(event.content.slice(-event.delta.length - 8)) ?? [];
    const isNew = words && !event.content.slice(-event.delta.length - 16, -event.delta.length).includes(words);
    if (isNew) awaited.push({ words, madeAt: Date.parse(timestamp) });
  });
  const thread = document.querySelector("[data-slot=thread]") ?? document.body;
  const observer = new MutationObserver(() => {
    // One change may show several paragraphs, so the queue is emptied as far as possible. It runs
    // oldest first: a paragraph that isn't shown yet holds back those behind it.
    while (awaited[0] && thread.textContent.includes(awaited[0].words)) {
      lateness.push(Date.now() - (awaited.shift()?.madeAt ?? 0));
    }
  });
  observer.observe(thread, { subtree: true, childList: true, characterData: true });
  await new Promise((resolve) => setTimeout(resolve, durationMs));
  observer.disconnect();
  stopListening();
  return lateness;
}
