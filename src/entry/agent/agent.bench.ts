/*
 * Measures how long a built agent takes to open a long session, both at its last turns and whole,
 * against a session of only 20 turns. All sessions are filled through one window of one agent, in
 * a temporary home that is removed afterwards.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestWindow } from "@korvane/agent-core/testing";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { forkAgent } from "./forkAgent.fixture.ts";

const SHOWN_TURNS = 20;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const { agent, stop } = forkAgent({ KORVANE_HOME: home, KORVANE_AGENT_SPEED: "0" });
  try {
    const window = await agent.signIn();
    await window.control("preference", "update", { uiLocale: "en" });
    return await measureOpening(window);
  } finally {
    // The agent has to be gone before its home is deleted, or it could still be writing there.
    await stop();
    rmSync(home, { recursive: true });
  }
}

async function measureOpening(window: TestWindow) {
  const short = await sessionOf(window, 20);
  const long = await sessionOf(window, 2_000);
  // Without a limit the snapshot is asked for all turns.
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
  // Counts from 1 because the run that opened the session was its first turn.
  for (let turn = 1; turn < turns; turn++) {
    await window.run("retry", { sessionId });
    // Drops what the window has collected, which would otherwise pile up over 2,000 turns.
    window.messages.all.length = 0;
  }
  return sessionId;
}
