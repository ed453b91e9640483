/*
 * Lets helper processes run as plain functions in the test's process. Lines in both directions and
 * the helper's own code run in steps put off with `later`, which keeps them in order. One flag,
 * `isAlive`, ends it all: once it is cleared, further steps and lines are ignored.
 */
import { PassThrough } from "node:stream";
import type { Loss } from "../../api/app.ts";
import type { ParentPort } from "../../api/parentPort.ts";
import { lossOfSignal } from "../../processes/forkChild.ts";
import { lossOfExit } from "../../processes/HelperConnection.ts";
import type { StartChild } from "../../processes/HelperTable.ts";
import { ParentConnection } from "../../processes/ParentConnection.ts";
import { later } from "./later.ts";
import { unusedPid } from "./unusedPid.ts";

export type HelperScripts = Record<string, (parent: ParentPort) => void>;

/** Runs each helper as a function. A service without one is a helper that says nothing; one that throws exits with 1. */
export function playedChildren(scripts: HelperScripts): StartChild {
  return (_entry, { serviceName, output }, listener) => {
    const [stdout, stderr] = output === "pipe" ? [new PassThrough(), new PassThrough()] : [null, null];
    const unread: string[] = [];
    let receive: ((line: string) => void) | undefined;
    let isAlive = true;

    // Only the first call counts, so the listener hears of one end and one loss.
    function stop(loss: Loss = lossOfSignal("SIGTERM")): void {
      if (!isAlive) return;
      isAlive = false;
      stdout?.end();
      stderr?.end();
      later(() => listener.ended(loss));
    }

    function runInChild(step: () => void): void {
      later(async () => {
        try {
          if (isAlive) await step();
        } catch (error) {
          // Written before `stop`, which ends the stream.
          if (isAlive) stderr?.write(`${error instanceof Error ? error.stack : error}\n`);
          stop(lossOfExit(1));
        }
      });
    }

    function readNext(): void {
      // Leaves the line queued while nobody listens.
      const line = receive && unread.shift();
      if (line !== undefined) receive?.(line);
    }

    const parent = new ParentConnection({
      deliver(line) {
        // Checked on sending, not on arrival: a line sent just before the end still arrives, ahead
        // of `ended`.
        if (isAlive) later(() => listener.receive(line));
      },
      listen(receiver) {
        receive = receiver;
        // Schedules one read per waiting line. Surplus reads, from deliveries whose own step is
        // still to come, find the queue empty and do nothing.
        for (const _line of unread) runInChild(readNext);
      },
    });
    runInChild(() => scripts[serviceName]?.(parent));

    function deliver(line: string): void {
      unread.push(line);
      runInChild(readNext);
    }

    return { pid: unusedPid(), stdout, stderr, deliver, stop };
  };
}
