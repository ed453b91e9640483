/*
 * Takes the supervisor through crashes, deliberate exits, failed starts and shutdowns, with a
 * hosted agent whose exits and clock the tests control. Most expectations read the gateway events
 * that the host broadcasts, or the codes it reported. The last table tests `OutputTail` by itself.
 */
import { expect, test } from "vitest";
import { hostAgent } from "../hostedAgent.fixture.ts";
import { settled } from "../playedAgent.fixture.ts";
import { OutputTail } from "./OutputTail.ts";

type Hosted = Awaited<ReturnType<typeof hostAgent>>;

const eventTypes = ({ broadcasts }: Hosted) => broadcasts("agent:gateway").map(({ type }) => type);
/**
 * Events without a delay yield an empty list, which `flatMap` drops.
 */
const delays = ({ broadcasts }: Hosted) => broadcasts("agent:gateway").flatMap(({ delayMs }) => delayMs ?? []);

test("five crashes in a minute are restarted ever more slowly; the sixth ends in one notice", async () => {
  const hosted = await hostAgent();
  const { host, agents, exit, pass, broadcasts, reportedCodes } = hosted;
  // Each round checks that the restart comes neither a millisecond early nor late. The crashes
  // fall at 0, 1, 3, 7, 15 and 31 s, so all six lie within one minute.
  for (const [crash, delayMs] of [1000, 2000, 4000, 8000, 16_000].entries()) {
    await exit(137);
    await pass(delayMs - 1);
    expect(agents).toHaveLength(crash + 1);
    await pass(1);
  }
  await exit(137);
  await pass(120_000);

  expect(agents).toHaveLength(6);
  expect(host.supervisor.getState()).toBe("degraded");
  expect(broadcasts("agent:gateway").at(-1)).toMatchObject({ type: "degraded", crashCount: 6 });
  expect(broadcasts("agent:degraded")).toEqual([{ reason: "restart-limit-exceeded" }]);
  expect(reportedCodes()).toEqual([...Array(5).fill("AGENT_PROCESS_LOST"), "AGENT_DEGRADED"]);
  // No context was ever ready, so there is none to take back.
  expect(broadcasts("agent:context-ready")).toEqual([]);

  // A start by hand out of "degraded" clears the count and the backoff, so the next crash waits
  // one second again.
  host.supervisor.start();
  expect(() => host.supervisor.start()).toThrow("AgentSupervisor.start() invalid state: running");
  await exit(137);
  expect(delays(hosted).at(-1)).toBe(1000);
});

// After 30 s an agent is stable and the delay starts over. After 20 s it isn't, so the delay grows
// to its cap, yet no minute holds more than three crashes.
test.each([
  { upMs: 30_000, expected: [1000, 1000, 1000, 1000, 1000, 1000, 1000] },
  { upMs: 20_000, expected: [1000, 2000, 4000, 8000, 16_000, 16_000, 16_000] },
])("crashes $upMs ms apart never add up to a degraded agent", async ({ upMs, expected }) => {
  const hosted = await hostAgent();
  for (const delayMs of expected) {
    await hosted.agent().start();
    await hosted.pass(upMs);
    await hosted.exit(9);
    await hosted.pass(delayMs);
  }
  expect(delays(hosted)).toEqual(expected);
});

test.each([0, 1])("an agent that ends itself with %i stays stopped, without a report", async (exitCode) => {
  const hosted = await hostAgent();
  await hosted.exit(exitCode);
  // Long enough for any restart to show, as the longest delay is 16 s.
  await hosted.pass(60_000);
  expect(eventTypes(hosted)).toEqual(["spawned", "graceful-exit"]);
  expect(hosted.reportedCodes()).toEqual([]);
});

test("an agent that never gets ready is killed and restarted, even where a kill reads as 1", async () => {
  const hosted = await hostAgent({ signedIn: null });
  const child = hosted.fork.mock.results[0]?.value;
  child.kill = () => hosted.exit(1);
  await hosted.pass(30_000);
  await hosted.pass(1000);
  await hosted.agent().start();
  await hosted.pass(60_000);
  await hosted.exit(1);

  // "stabilized" precedes the kill because both timers take 30 s and the supervisor sets its own
  // first. The last exit has the same code 1 but no kill before it, so it is graceful.
  expect(eventTypes(hosted).join(" ")).toBe(
    "spawned stabilized unhealthy-kill crashed backoff-scheduled spawned ready stabilized graceful-exit",
  );
  expect(hosted.reportedCodes()).toEqual(["AGENT_READY_TIMEOUT", "AGENT_PROCESS_LOST"]);
});

test("a fork that the system refuses counts as one more crash", async () => {
  const { host, fork, exit, pass } = await hostAgent();
  // Only the second fork fails. It is the second crash, so the third fork comes 2 s later.
  fork.mockImplementationOnce(() => {
    throw new Error("spawn ENOMEM");
  });
  await exit(137);
  await pass(1000 + 2000);
  expect([fork.mock.calls.length, host.supervisor.getState()]).toEqual([3, "running"]);
});

test("a crash is reported with the end of the output, whole characters and all", async () => {
  const { fork, exit, reporter } = await hostAgent();
  const { stdout, stderr } = fork.mock.results[0]?.value ?? {};
  const word = Buffer.from("店铺");
  // Each character takes three bytes, so this cut falls inside the first one.
  for (const chunk of [word.subarray(0, 2), word.subarray(2)]) stdout.write(chunk);
  // Three lines of 2999 joined by two line breaks make 8999 characters. The report keeps the last
  // 8000, so 999 go and 2000 remain of the first line.
  stderr.write(`${"e".repeat(2999)}\n`.repeat(3));
  await settled();
  await exit(134);
  expect(reporter.reports[0]?.context).toMatchObject({
    exitCode: 134,
    stdoutTail: "店铺",
    stderrTail: expect.stringMatching(/^…\[truncated 999 chars]\ne{2000}(\ne{2999}){2}$/),
  });
});

test("a shutdown cancels a restart that is due", async () => {
  const { host, agents, exit, pass } = await hostAgent();
  await exit(137);
  await host.shutdown();
  await pass(60_000);
  expect(agents).toHaveLength(1);
});

test("an agent that ignores the shutdown is killed after five seconds, and everyone who asked waits for it", async () => {
  const hosted = await hostAgent();
  const { host, agent, pass } = hosted;
  agent().obeysShutdown = false;
  let ended = 0;
  void host.shutdown().then(() => ended++);
  await settled();
  // The second and third callers find the agent stopping: they only wait and send no message of
  // their own.
  for (const shutdown of [host.shutdown(), host.supervisor.shutdown()]) void shutdown.then(() => ended++);
  await pass(4999);
  expect([ended, host.supervisor.getState()]).toEqual([0, "stopping"]);
  await pass(1);

  expect(ended).toBe(3);
  expect(agent().received.filter(({ type }) => type === "shutdown")).toEqual([
    { type: "shutdown", reason: "user-quit" },
  ]);
  // Even a kill counts as graceful once a shutdown was asked for.
  expect(eventTypes(hosted)).toEqual(["spawned", "graceful-exit"]);
  expect(hosted.reportedCodes()).toEqual([]);
});

// A line break split over two chunks ends one line, and an unfinished last line is kept. The last
// row drops lines well before there are 100, because their total length is limited too.
test.each([
  { name: "lines broken across chunks", chunks: ["a\r", "\nb", "c\nd"], kept: ["a", "bc", "d"] },
  { name: "an overlong line", chunks: ["x".repeat(6000), `${"x".repeat(4000)}\n`], kept: [`${"x".repeat(4000)}…`] },
  { name: "too many lines", chunks: ["first\n", "x\n".repeat(100)], kept: Array(100).fill("x") },
  { name: "too much text", chunks: [`${"x".repeat(3999)}\n`.repeat(20)], kept: Array(16).fill("x".repeat(3999)) },
])("the output's tail bears $name", ({ chunks, kept }) => {
  const tail = new OutputTail();
  for (const chunk of chunks) tail.append(chunk);
  expect(tail.snapshot()).toEqual(kept);
});
