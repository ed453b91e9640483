import { type ForkOptions, fork } from "node:child_process";
import { constants } from "node:os";
import type { Loss } from "../api/app.ts";
import { HELPER_MARK } from "./connectToParent.ts";
import { lossOfExit } from "./HelperConnection.ts";
import type { StartChild } from "./HelperTable.ts";
import { killWhenOrphaned } from "./killWhenOrphaned.ts";

const TIME_TO_OBEY_MS = 2_000;
const LAUNCH_FAILED: Loss = { reason: "launch-failed", exitCode: 127 };

export const forkChild: StartChild = (entry, { serviceName, env, output }, listener) => {
  const options: ForkOptions & { argv0: string } = {
    argv0: serviceName + HELPER_MARK,
    execArgv: [],
    env,
    serialization: "advanced",
    stdio: ["ignore", output, output, "ipc"],
  };
  const child = fork(entry, [], options);
  killWhenOrphaned(child);
  let playedLoss: Loss | undefined;

  child.on("message", (line) => {
    // Libraries in the helper may use process.send for their own ends.
    if (typeof line === "string") listener.receive(line);
  });
  // With a pid, this is a post to a child that has just died, and its "exit" follows.
  child.on("error", () => {
    if (child.pid === undefined) listener.ended(LAUNCH_FAILED);
  });
  const disconnected = new Promise((resolve) => child.once("disconnect", resolve));
  child.once("exit", (code, signal) => {
    // A helper may catch our signal and exit with 0, but its host must still see that it was killed.
    const killer = signal ?? (child.killed ? "SIGTERM" : null);
    const loss = playedLoss ?? (killer ? lossOfSignal(killer) : lossOfExit(code ?? 0));
    // The exit can overtake the helper's last messages.
    void disconnected.then(() => listener.ended(loss));
  });

  return {
    pid: child.pid,
    stdout: child.stdout,
    stderr: child.stderr,
    deliver(line) {
      if (child.connected) child.send(line);
    },
    stop(loss) {
      if (child.pid === undefined) return;
      playedLoss = loss;
      child.kill(loss ? "SIGKILL" : "SIGTERM");
      setTimeout(() => child.kill("SIGKILL"), TIME_TO_OBEY_MS).unref();
    },
  };
};

export function lossOfSignal(signal: NodeJS.Signals): Loss {
  const wasSent = ["SIGTERM", "SIGKILL", "SIGINT", "SIGHUP"].includes(signal);
  return { reason: wasSent ? "killed" : "crashed", exitCode: 128 + constants.signals[signal] };
}
