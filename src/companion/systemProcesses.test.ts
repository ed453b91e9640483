import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { followProcess, forceKillChildren, isProcessAlive } from "./systemProcesses.ts";

function start(script: string) {
  const child = spawn("sh", ["-c", script]);
  onTestFinished(() => void child.kill("SIGKILL"));
  return child;
}

test.runIf(process.platform === "linux")("a process that nobody has collected counts as gone", async () => {
  const parent = start("sleep 0.1 & echo $!; exec sleep 60");
  const zombie = Number(await once(parent.stdout, "data"));
  const [isZombieAlive, isParentAlive] = [followProcess(zombie), followProcess(Number(parent.pid))];

  await expect.poll(() => isProcessAlive(zombie), { timeout: 10_000 }).toBe(false);
  expect(process.kill(zombie, 0)).toBe(true);
  expect(isProcessAlive(Number(parent.pid))).toBe(true);
  expect([isZombieAlive(), isParentAlive()]).toEqual([false, true]);
  parent.kill("SIGKILL");
  await once(parent, "exit");
  expect(isParentAlive()).toBe(false);
});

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
    child.kill("SIGTERM");
    expect(await exit).toEqual([null, signal]);
  });
}
