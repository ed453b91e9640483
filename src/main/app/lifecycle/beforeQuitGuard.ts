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

/** Holds every quit back, runs the shutdown once, and then quits by itself. */
export function createBeforeQuitGuard(options: BeforeQuitGuardOptions): BeforeQuitGuard {
  let shutdown: "not-started" | "running" | "over" = "not-started";
  let pendingQuits = 0;
  const quit = once(() => {
    shutdown = "over";
    options.quit();
  });

  async function shutDownAndQuit(): Promise<void> {
    if (shutdown !== "not-started") return;
    shutdown = "running";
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
    const forUpdate = options.isUpdateQuit();
    if (shutdown === "over" || (shutdown === "running" && forUpdate)) return;
    event.preventDefault();
    // An update has saved the drafts already, and may hold the very lock that an ordinary quit waits for.
    if (pendingQuits > 0 && !forUpdate) return;
    pendingQuits++;
    // The shutdown tells its own failures, and quits whatever happened.
    Promise.allSettled([forUpdate ? shutDownAndQuit() : options.protect(shutDownAndQuit)]).then(() => pendingQuits--);
  }

  return Object.assign(guard, { isPending: () => pendingQuits > 0 });
}
