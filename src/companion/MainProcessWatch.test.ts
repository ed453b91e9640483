/*
 * Runs the watch against a fake system and fake timers, so that stalls of many seconds pass at
 * once. A test sends heartbeats or lifecycle messages, lets time go by, answers the boxes, and
 * then compares the journal entries and the ordered deeds with what it expects. One flag says
 * whether the main process lives; the fake kill changes it, and a test can clear it. A stall is
 * made simply by sending nothing more.
 */
import type { MessageBox } from "@korvane/shell";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { MainProcessWatch } from "./MainProcessWatch.ts";
import type { WatchdogHeartbeat } from "./watchdogMessages.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * The async variant lets promise callbacks run between timers, which the delays and awaited hands
 * that follow an answer depend on.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function watchMainProcess({ survivesKill = false, canStart = true } = {}) {
  const lines: { type: string }[] = [];
  const deeds: string[] = [];
  const boxes: (MessageBox & { answer(button: number): void })[] = [];
  const main = { alive: true };
  const watch = new MainProcessWatch({
    pid: 7,
    recoveryDepth: 0,
    journal: (entry) => void lines.push(entry),
    log: createRecordingLogger(),
    hands: {
      isProcessAlive: () => main.alive,
      forceKill() {
        deeds.push("kill");
        main.alive = survivesKill;
      },
      forceKillChildren: async () => void deeds.push("kill children"),
      endStoreBrowsers: async () => void deeds.push("end browsers"),
      async startApplication() {
        if (!canStart) throw new Error("ENOENT");
        deeds.push("start");
      },
      showMessage: (box) => new Promise((resolve) => boxes.push({ ...box, answer: (button) => resolve({ button }) })),
      end: () => void deeds.push("end"),
    },
  });
  let sequence = 0;
  const beat = (fields: Partial<WatchdogHeartbeat> = {}) => {
    const usual = { type: "heartbeat", sentAt: 0, phase: "running", stage: "ready" } as const;
    // The given fields come last, so a test can replace even the sequence; the counter moves on
    // all the same.
    watch.receive({ snapshot: { ...usual, childProcesses: [], sequence: ++sequence, ...fields } });
  };
  return { watch, beat, main, lines, deeds, boxes, types: () => lines.map(({ type }) => type) };
}

// 4000 ms is the default silence for a running process plus 2000 ms of confirmation; a shutdown
// gets 12,000 ms and no confirmation. The browsers are ended only in a forced exit, where the next
// look finds the process gone. During a restart the looks stand aside.
test.each([
  { heartbeat: {}, promptAfterMs: 4000, button: "重启 Korvane", done: ["kill children", "kill", "start", "end"] },
  {
    heartbeat: { phase: "shutdown", shutdownReason: "user" },
    promptAfterMs: 12_000,
    button: "强制退出",
    done: ["kill children", "kill", "end browsers", "end"],
  },
  {
    heartbeat: { phase: "shutdown", shutdownReason: "update" },
    promptAfterMs: 12_000,
    button: "强制退出并继续更新",
    done: ["kill children", "kill", "end browsers", "end"],
  },
] as const)("a stall offers $button after $promptAfterMs ms", async ({ heartbeat, promptAfterMs, button, done }) => {
  const { beat, boxes, deeds } = watchMainProcess();
  beat(heartbeat);
  await pass(promptAfterMs - 10);
  expect(boxes).toEqual([]);
  await pass(150);
  expect(boxes).toMatchObject([{ buttons: ["继续等待", button] }]);

  boxes[0]?.answer(1);
  await pass(5000);
  expect(deeds).toEqual(done);
});

test("an answer counts for nothing once the main process is back, however it is heard of", async () => {
  const { watch, beat, boxes, deeds, lines } = watchMainProcess();
  beat();
  await pass(4200);
  // Repeats the last accepted sequence, so the monitor drops it and the stall stays open.
  beat({ sequence: 1 });
  expect(lines.at(-1)?.type).toBe("recovery-prompt-requested");

  watch.receive({ lifecycle: { type: "main-responsive", sequence: 9 } });
  expect(lines.slice(-2)).toMatchObject([
    { type: "main-responsive", confirmedBy: "utility", peerSequence: 9 },
    { type: "recovery-prompt-invalidated", reason: "recovered" },
  ]);

  // The first box is still on screen when the next stall raises its own.
  await pass(4200);
  // Both stalls carry sequence 1, as no newer heartbeat came between them, so the sequence alone
  // couldn't tell this late answer from a current one.
  boxes[0]?.answer(1);
  await pass(1000);
  boxes[1]?.answer(1);
  await pass(400);
  // Only 400 ms of the 500 ms reprieve have passed, so this heartbeat still prevents the kill.
  beat();
  await pass(1000);
  expect({ boxes: boxes.length, deeds }).toEqual({ boxes: 2, deeds: [] });
});

test("sleep is no stall, and waking has a grace that the first heartbeat ends", async () => {
  const { watch, beat, types } = watchMainProcess();
  beat();
  watch.receive({ lifecycle: { type: "system-suspended" } });
  await pass(60_000);
  watch.receive({ lifecycle: { type: "system-resumed", graceMs: 5000 } });
  await pass(4900);
  expect(types()).toEqual(["system-suspended", "system-resumed"]);

  watch.receive({ lifecycle: { type: "system-resumed", graceMs: 5000 } });
  beat();
  // 2200 ms is well inside the 5000 ms grace, so a stall reported now shows that the heartbeat
  // ended it.
  await pass(2200);
  expect(types().at(-1)).toBe("main-unresponsive");
});

// If the old process survives, the watch doesn't end, as there is still something to watch. If the
// new one can't start, it ends after journaling the failure.
test.each([
  { system: { survivesKill: true }, reason: "old-process-did-not-exit", done: ["kill children", "kill"] },
  { system: { canStart: false }, reason: "new-process-did-not-start", done: ["kill children", "kill", "end"] },
])("a restart that fails says so: $reason", async ({ system, reason, done }) => {
  const { beat, boxes, deeds, lines } = watchMainProcess(system);
  beat();
  await pass(4200);
  boxes[0]?.answer(1);
  await pass(60_000);
  expect(lines.at(-1)).toMatchObject({ type: "main-restart-failed", reason });
  expect(deeds).toEqual(done);
});

// Without a heartbeat no browsers are known, so the first case goes straight to the end. The final
// exit stage is the expected ending and leaves no entry.
test.each([
  {
    last: undefined,
    written: [{ type: "main-exited-unexpectedly", stage: "unknown", shutdownReason: null }],
    done: ["end"],
  },
  { last: { phase: "shutdown", stage: "agent-shutdown" }, written: [{ type: "main-exited-during-shutdown" }] },
  { last: { stage: "final-exit" }, written: [] },
])("an exit after $last is journaled as $written", async ({ last, written, done = ["end browsers", "end"] }) => {
  const { beat, main, lines, deeds } = watchMainProcess();
  if (last) beat(last);
  main.alive = false;
  await pass(1000);
  expect({ lines, deeds }).toMatchObject({ lines: written, deeds: done });
});
