import { setImmediate } from "node:timers/promises";

/** Runs the step after the caller has returned, in order with other such steps, whatever the test did to the timers. */
export function later(step: () => void): void {
  void Promise.resolve().then(step);
}

/** Waits until all those steps, and the steps that they led to, have run. */
export function settled(): Promise<void> {
  return setImmediate();
}
