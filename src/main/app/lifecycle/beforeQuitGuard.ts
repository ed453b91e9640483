import type { Preventable } from "@korvane/shell";
import { once } from "es-toolkit";

const UPDATE_SHUTDOWN_LIMIT_MS = 20_000;

export interface BeforeQuitGuardOptions {
  /** Saves the drafts and waits for a running lifecycle operation. */
  protect(work: () => Promise<void>): Promise<void>;
  isUpdateQuit(): boolean;
  onUpdateShutdownTimeout(): void;
  shutdown(): Promise<void>;
  quit(): void;
}

export interface BeforeQuitGuard {
  (event: Preventable): void;
  isPending(): boolean;
}

/** Holds the first quit back, runs the shutdown once, and then quits again. */
export function createBeforeQuitGuard(options: BeforeQuitGuardOptions): BeforeQuitGuard {
  const quit = once(options.quit);
  let shutdownStarted = false;
  let pendingQuits = 0;

  async function shutDownAndQuit(): Promise<void> {
    if (shutdownStarted) return;
    shutdownStarted = true;
    const giveUp = () => {
      options.onUpdateShutdownTimeout();
      quit();
    };
    const limit = options.isUpdateQuit() ? setTimeout(giveUp, UPDATE_SHUTDOWN_LIMIT_MS) : undefined;
    try {
      await options.shutdown();
    } finally {
      clearTimeout(limit);
      quit();
    }
  }

  function guard(event: Preventable): void {
    if (shutdownStarted) return;
    event.preventDefault();
    // An update has saved the drafts already, and may hold the very lock that an ordinary quit waits for.
    const forUpdate = options.isUpdateQuit();
    if (pendingQuits > 0 && !forUpdate) return;
    pendingQuits++;
    // The shutdown tells its own failures, and quits whatever happened.
    Promise.allSettled([forUpdate ? shutDownAndQuit() : options.protect(shutDownAndQuit)]).then(() => pendingQuits--);
  }

  return Object.assign(guard, { isPending: () => pendingQuits > 0 });
}
