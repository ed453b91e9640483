import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chatRequest } from "@korvane/agent-core/testing";
import { startLocalServices } from "@korvane/local-services";
import type { ChatEventMessage } from "@korvane/protocol";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { mean, sumBy } from "es-toolkit";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";

const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
const SESSIONS = 10;
/** Each event repeats its answer so far, which by then has about 9,000 characters. */
const STREAM_MS = 7_000;
/** The scripted model then sends a little over 200 pieces a second. */
const SPEED = "0.14";
/** Of the scripted model. The agent joins pieces, so an event's text tells how many it brings. */
const CHARACTERS_A_PIECE = 5.5;

interface Arrival {
  at: number;
  sessionId: string;
  ageMs: number;
  characters: number;
}

/** A queue that grows shows as events that arrive later and later after they were made. */
export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(MAIN_SCRIPT, { env: { ...services.env, KORVANE_AGENT_SPEED: SPEED } });
  try {
    const [asking, watching] = [app.test.page(), app.test.page(1)];
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await asking.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    // The only other window that has a port.
    await asking.call("browserModeAPI.openTrafficMonitor");
    for (const page of [asking, watching]) {
      await waitUntil("a port", async () => Object(await page.call("agentAPI.getPortHealth")).connected);
      await page.evaluate(noteArrivals);
    }
    await sleep(2_000);
    for (const sessionId of await startSessions(asking)) await watching.call("agentAPI.chat.subscribe", sessionId);
    const start = Date.now();
    await sleep(STREAM_MS);
    const arrivals = [...(await asking.evaluate(arrivalsSoFar)), ...(await watching.evaluate(arrivalsSoFar))];
    return figuresOf(arrivals.map((arrival) => ({ ...arrival, at: arrival.at - start })));
  } finally {
    await app.stop();
    await services.close();
  }
}

async function startSessions(page: TestPage): Promise<Set<string>> {
  for (let count = 0; count < SESSIONS; count++) await page.call("agentAPI.chat.request", chatRequest("slow"));
  return waitUntil("the sessions to start", async () => {
    const sessionIds = new Set((await page.evaluate(arrivalsSoFar)).map(({ sessionId }) => sessionId));
    return sessionIds.size === SESSIONS && sessionIds;
  });
}

function figuresOf(arrivals: Arrival[]) {
  const between = (from: number, to: number) => arrivals.filter(({ at }) => at >= from && at < to);
  const ageFrom = (from: number) => mean(between(from, from + 1_000).map(({ ageMs }) => ageMs));
  const pieces = sumBy(between(0, STREAM_MS), ({ characters }) => characters) / CHARACTERS_A_PIECE;
  const gapMs = STREAM_MS / (pieces / 2 / SESSIONS);
  const what = `agent: time between a session's pieces, ${SESSIONS} sessions to two windows (200 a second is 5 ms)`;
  return [
    { what, value: gapMs, unit: "ms", goal: 5 },
    { what: "agent: mean age of their events on arrival, second second", value: ageFrom(1_000), unit: "ms" },
    { what: "agent: the same in the last second", value: ageFrom(STREAM_MS - 1_000), unit: "ms", goal: 50 },
  ];
}

/** Runs in the page. */
function noteArrivals(): void {
  const arrivals: Arrival[] = [];
  Object(window).arrivals = arrivals;
  Object(window).agentAPI.chat.onEvent(({ sessionId, timestamp, event }: ChatEventMessage) => {
    const at = Date.now();
    const characters = event.type === "TEXT_MESSAGE_CONTENT" ? event.delta.length : 0;
    arrivals.push({ at, sessionId, ageMs: at - Date.parse(timestamp), characters });
  });
}

/** Runs in the page. */
function arrivalsSoFar(): Arrival[] {
  return Object(window).arrivals;
}
