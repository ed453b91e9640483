import { type ChildProcess, spawn } from "node:child_process";
import { Socket } from "node:net";

/** `read` returns when our end of its input closes, which happens however we end. The child then has one second. */
const GUARD = 'read line; for step in 1 2 3 4 5; do sleep 0.2; kill -0 "$1" || exit; done; kill -9 "$1"';

/**
 * Sees to it that a child which can't notice our end, as in an endless loop, doesn't outlive us. The kernel's
 * parent-death signal would not do: it leaves a healthy child no time to close its files.
 */
export function killWhenOrphaned(child: ChildProcess): void {
  // Starting the guard takes as long as starting the child, and whoever wanted that one is in a hurry.
  if (child.pid !== undefined) setImmediate(() => void (isRunning(child) && guard(child)));
}

function guard(child: ChildProcess): void {
  const guard = spawn("/bin/sh", ["-c", GUARD, "orphan-guard", String(child.pid)], {
    env: { PATH: process.env.PATH },
    stdio: ["pipe", "ignore", "ignore"],
    // What a terminal sends to our process group must not reach it.
    detached: true,
  });
  // Without a guard, the child still ends by itself unless it hangs.
  guard.on("error", () => {}).unref();
  if (guard.stdin instanceof Socket) guard.stdin.unref();
  child.once("exit", () => guard.kill("SIGKILL"));
}

function isRunning(child: ChildProcess): boolean {
  return child.exitCode === null && child.signalCode === null;
}
