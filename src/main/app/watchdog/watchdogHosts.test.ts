/*
 * Runs both watcher hosts and the thread pool probe on a fake clock, so long waits pass at once
 * and can be checked to within milliseconds. The detached watchdog gets a stub for its child
 * process, whose output, errors and exits the tests produce by hand, while its heartbeats cross a
 * real UDP socket. Advancing the clock doesn't wait for that socket, so the first test also waits
 * for messages.
 */
import type { ChildProcess, SpawnOptions } from "node:child_process";
import { createSocket } from "node:dgram";
import { EventEmitter, once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { createTestShell } from "@korvane/shell/testing";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { DetachedMainWatchdog } from "./DetachedMainWatchdog.ts";
import { HEALTH_WATCHDOG_SERVICE_NAME, HealthWatchdogHost } from "./HealthWatchdogHost.ts";
import { ThreadpoolProbe } from "./ThreadpoolProbe.ts";
import type { HeartbeatSource } from "./WatcherHost.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * Of these five ids only 41 may reach a watcher: a missing one counts as 0, 0 isn't positive, 1.5
 * is no integer, and the last is the main process itself.
 */
const source: HeartbeatSource = {
  getPhase: () => "running",
  getStage: () => "ready",
  getThreadpoolProbeSnapshot: () => undefined,
  getChildProcesses: () => [41, undefined, 0, 1.5, process.pid].map((pid) => ({ pid, role: "agent" })),
};

function launchDetached() {
  const folder = mkdtempSync(join(tmpdir(), "watchdog-"));
  const launches: (EventEmitter & { stdout: PassThrough; env: SpawnOptions["env"] })[] = [];
  const onUnavailable = vi.fn();
  const host = new DetachedMainWatchdog({
    executable: "node",
    inheritedEnv: { DISPLAY: ":0" },
    appPath: "/app",
    diagnosticsPath: join(folder, "health.jsonl"),
    recoveryDepth: 0,
    source,
    getShutdownReason: () => null,
    onUnavailable,
    log: createRecordingLogger(),
    // Keeps each launch's environment, where the tests find the token handed to the child. With no
    // real process behind it, kill has to report the exit itself.
    spawnProcess(_executable, _args, { env }) {
      const kill = () => child.emit("exit", null);
      const child: (typeof launches)[0] = Object.assign(new EventEmitter(), { stdout: new PassThrough(), env });
      launches.push(child);
      return Object.assign(child, { kill, unref: () => {} }) as unknown as ChildProcess;
    },
  });
  onTestFinished(() => {
    host.stop();
    rmSync(folder, { recursive: true });
  });
  host.start();
  return { host, launches, onUnavailable };
}

test("the watchdog's port is found in untidy output, and heartbeats reach it except during sleep", async () => {
  const socket = createSocket("udp4");
  onTestFinished(() => void socket.close());
  await once(socket.bind(0, "127.0.0.1"), "listening");
  const heard: unknown[] = [];
  socket.on("message", (bytes) => heard.push(JSON.parse(String(bytes))));
  const { host, launches } = launchDetached();

  // Three hurdles: a long line that isn't JSON, a port one above the highest possible, and a
  // message cut in two between writes.
  launches[0]?.stdout.write(`${"x".repeat(5000)}\n{"type":"ready","port":65536}\n{"type":"rea`);
  launches[0]?.stdout.write(`dy","port":${socket.address().port}}\r\n`);
  // No fake time has passed yet, so the first heartbeat has to follow the ready line without a
  // timer.
  await once(socket, "message");
  host.notifySystemSuspended();
  await pass(10_000);
  host.notifySystemResumed();
  // The next heartbeat is number 2: those held back during the 10 s of sleep took no number.
  while (heard.length < 4) await once(socket, "message");

  const token = launches[0]?.env?.KORVANE_WATCHDOG_TOKEN;
  expect(heard).toMatchObject([
    { token, snapshot: { sequence: 1, shutdownReason: null, childProcesses: [{ pid: 41, role: "agent" }] } },
    { token, lifecycle: { type: "system-suspended" } },
    { token, lifecycle: { type: "system-resumed", graceMs: 5000 } },
    { token, snapshot: { sequence: 2 } },
  ]);
});

test("a watchdog that never starts is tried for ever, ever more slowly, and reported once", async () => {
  const { host, launches, onUnavailable } = launchDetached();
  // The wait doubles from 1000 ms; the sixth would be 32,000 and is capped at 30,000.
  for (const [index, waitMs] of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000].entries()) {
    // The first child is silent for 5 s. Later ones emit an error and then an exit, which must
    // count as one loss, or the waits would grow too fast.
    if (index === 0) await pass(5001);
    else launches[index]?.emit("error", new Error("EAGAIN"));
    launches[index]?.emit("exit", 1);
    await pass(waitMs - 10);
    expect(launches).toHaveLength(index + 1);
    await pass(10);
  }
  expect(onUnavailable.mock.calls).toEqual([[{ consecutiveFailures: 5 }]]);
  expect(new Set(launches.map(({ env }) => env?.KORVANE_WATCHDOG_TOKEN)).size).toBe(8);

  host.stop();
  await pass(60_000);
  expect(launches).toHaveLength(8);
});

test("a lost observer is replaced after a growing wait, until the quit begins", async () => {
  const shell = createTestShell({ helpers: { [HEALTH_WATCHDOG_SERVICE_NAME]: () => {} } });
  const fork = vi.spyOn(shell.processes, "fork");
  let running = true;
  const [log, onObserverEvent] = [createRecordingLogger(), () => {}];
  const options = { entryPath: "observer.js", diagnosticsPath: "health.jsonl", source, log, onObserverEvent };
  new HealthWatchdogHost({ ...options, processes: shell.processes, shouldRun: () => running }).start();

  // Each replacement runs for almost a minute before it is ended, yet the next wait is still
  // longer: staying up doesn't by itself reset the backoff.
  for (const [index, waitMs] of [1000, 2000, 4000].entries()) {
    await shell.test.exitHelper(HEALTH_WATCHDOG_SERVICE_NAME, 137);
    await pass(waitMs - 1);
    expect(fork).toHaveBeenCalledTimes(index + 1);
    await pass(60_000);
  }
  running = false;
  await shell.test.exitHelper(HEALTH_WATCHDOG_SERVICE_NAME, 137);
  await pass(60_000);
  expect(fork).toHaveBeenCalledTimes(4);
});

test("a stuck thread pool is told once, isn't given more work, and its recovery is told", async () => {
  const log = createRecordingLogger();
  const task = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 16_000)));
  const probe = new ThreadpoolProbe(log, task);
  probe.start();

  // Being 4000 ms pending at 14 s means the task began at 10 s. It is reported at 15 s and ends at
  // 26 s.
  await pass(14_000);
  expect(probe.getSnapshot()).toMatchObject({ state: "pending", pendingMs: 4000 });
  await pass(11_000);
  expect(probe.getSnapshot()).toMatchObject({ state: "stalled", pendingMs: 15_000 });
  await pass(1000);
  expect(probe.getSnapshot()).toMatchObject({ state: "idle", pendingMs: 0, lastStalledMs: 16_000 });
  expect(task).toHaveBeenCalledOnce();
  expect(log.lines.map(({ details }) => details)).toEqual([[{ pendingMs: 5000 }], [{ stalledMs: 16_000 }]]);
});
