import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { AgentDriver, TestWindow } from "@korvane/agent-core/testing";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { forkAgent } from "./forkAgent.fixture.ts";

const SESSIONS = 10;
const STREAM_MS = 7_000;
const SHOWN_TURNS = 20;

export default async function measure() {
  // At this speed the scripted model sends a little over 200 pieces a second.
  return [...(await withAgent("0.14", measureStreaming)), ...(await withAgent("0", measureOpening))];
}

async function withAgent<Figures>(speed: string, work: (window: TestWindow, agent: AgentDriver) => Promise<Figures>) {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const { agent, stop } = forkAgent({ KORVANE_HOME: home, KORVANE_AGENT_SPEED: speed });
  try {
    const window = await agent.signIn();
    await window.control("preference", "update", { uiLocale: "en" });
    return await work(window, agent);
  } finally {
    await stop();
    rmSync(home, { recursive: true });
  }
}

/** A queue that grows shows as events that arrive later and later after they were made. */
async function measureStreaming(asking: TestWindow, agent: AgentDriver) {
  const watching = agent.openPort(2);
  for (let count = 0; count < SESSIONS; count++) {
    watching.port.postMessage({ type: "chat-subscribe", sessionId: (await asking.send("slow")).sessionId });
  }
  const arrivals: { at: number; lateMs: number }[] = [];
  const start = Date.now();
  for (const { port } of [asking, watching]) {
    port.on("message", ({ type, timestamp }) => {
      if (type === "chat-event") arrivals.push({ at: Date.now() - start, lateMs: Date.now() - Date.parse(timestamp) });
    });
  }
  await setTimeout(STREAM_MS);
  const latenessFrom = (from: number) => {
    const second = arrivals.filter(({ at }) => at >= from && at < from + 1_000);
    return second.reduce((sum, { lateMs }) => sum + lateMs, 0) / second.length;
  };
  const perSecond = arrivals.length / 2 / SESSIONS / ((Date.now() - start) / 1_000);
  return [
    {
      what: `agent: time between a session's events, ${SESSIONS} sessions to two windows (200 a second is 5 ms)`,
      value: 1_000 / perSecond,
      unit: "ms",
      goal: 5,
    },
    { what: "agent: mean age of those events on arrival, second second", value: latenessFrom(1_000), unit: "ms" },
    { what: "agent: the same in the last second", value: latenessFrom(STREAM_MS - 1_000), unit: "ms", goal: 50 },
  ];
}

async function measureOpening(window: TestWindow) {
  const short = await sessionOf(window, 20);
  const long = await sessionOf(window, 2_000);
  const open = (sessionId: string, turnLimit?: number) => fastestMs(() => window.snapshot(sessionId, { turnLimit }));
  const yardstick = { what: "one of 20 turns", value: await open(short, SHOWN_TURNS) };
  const what = "agent: opening a session of 2,000 turns";
  return [
    {
      what: `${what} at its last ${SHOWN_TURNS}`,
      value: await open(long, SHOWN_TURNS),
      unit: "ms",
      yardstick,
      goal: 1.5,
    },
    { what: `${what} with all of them`, value: await open(long), unit: "ms", yardstick },
  ];
}

async function sessionOf(window: TestWindow, turns: number): Promise<string> {
  const { sessionId } = await window.run("retry");
  for (let turn = 1; turn < turns; turn++) {
    await window.run("retry", { sessionId });
    window.messages.all.length = 0;
  }
  return sessionId;
}
