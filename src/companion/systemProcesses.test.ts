/*
 * Runs real shell scripts through the liveness checks and the two ways of ending named processes,
 * then reads from exit codes and signals what reached them. Each script is started by `start`,
 * which also registers its SIGKILL for the end of the test. The main pid and the naming time are
 * made up for each case, so that one condition at a time decides whether a process is spared.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { endBrowsers, followProcess, forceKillChildren, isProcessAlive } from "./systemProcesses.ts";

function start(script: string) {
  const child = spawn("sh", ["-c", script]);
  onTestFinished(() => void child.kill("SIGKILL"));
  return child;
}

test.runIf(process.platform === "linux")("a process that nobody has collected counts as gone", async () => {
  // `exec` turns the shell into a `sleep` that never collects children, so the ended background
  // process stays a zombie for as long as the parent runs.
  const parent = start("sleep 0.1 & echo $!; exec sleep 60");
  const zombie = Number(await once(parent.stdout, "data"));
  const [isZombieAlive, isParentAlive] = [followProcess(zombie), followProcess(Number(parent.pid))];

  await expect.poll(() => isProcessAlive(zombie), { timeout: 10_000 }).toBe(false);
  // Signal 0 still reaches a zombie, so only the state in /proc can tell that it has ended.
  expect(process.kill(zombie, 0)).toBe(true);
  expect(isProcessAlive(Number(parent.pid))).toBe(true);
  expect([isZombieAlive(), isParentAlive()]).toEqual([false, true]);
  parent.kill("SIGKILL");
  await once(parent, "exit");
  // Node has collected the parent by its exit event, so the follower's read of the open file
  // fails, which counts as gone.
  expect(isParentAlive()).toBe(false);
});

/**
 * Wide enough to swamp the rounding of start times, which `ps` gives in whole seconds.
 */
const A_MINUTE = 60_000;
const killCases = [
  { who: "a stranger that has since got the pid", mainPid: 1, namedInMs: -A_MINUTE, signal: "SIGTERM" },
  { who: "a process older than the heartbeat", mainPid: 1, namedInMs: A_MINUTE, signal: "SIGKILL" },
  { who: "a child of the main process", mainPid: process.pid, namedInMs: -A_MINUTE, signal: "SIGKILL" },
];

// Linux's `ps` answers as that of macOS does.
for (const platform of ["linux", "darwin"] as const) {
  test.each(killCases)(`on ${platform} $who ends by $signal`, async ({ mainPid, namedInMs, signal }) => {
    const child = start("exec sleep 60");
    const exit = once(child, "exit");
    await forceKillChildren([Number(child.pid)], { mainPid, namedAt: Date.now() + namedInMs, platform });
    // Ends a child that was spared. One already killed reports SIGKILL, so the signal at exit
    // tells which of the two happened.
    child.kill("SIGTERM");
    expect(await exit).toEqual([null, signal]);
  });
}

test("browsers may save their profiles as they end, and one that won't is killed", async () => {
  const polite = start("trap 'sleep 0.2; exit 7' TERM; echo; while :; do sleep 0.05; done");
  const stubborn = start("trap '' TERM; echo; while :; do sleep 0.05; done");
  const stranger = start("echo; exec sleep 60");
  const children = [polite, stubborn, stranger];
  // Each script prints its blank line after setting its trap. A SIGTERM sent before that would end
  // even the stubborn one at once.
  await Promise.all(children.map((child) => once(child.stdout, "data")));
  const exits = [polite, stubborn].map((child) => once(child, "exit"));
  const pids = (...ends: typeof children) => ends.map((child) => Number(child.pid));
  const platform = "linux";
  await Promise.all([
    endBrowsers(pids(polite, stubborn), { mainPid: 1, namedAt: Date.now() + A_MINUTE, platform }),
    endBrowsers(pids(stranger), { mainPid: 1, namedAt: Date.now() - A_MINUTE, platform }),
  ]);
  expect(await Promise.all(exits)).toEqual([
    [7, null],
    [null, "SIGKILL"],
  ]);
  expect(isProcessAlive(Number(stranger.pid))).toBe(true);
});
