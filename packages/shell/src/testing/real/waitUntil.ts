import { setTimeout as sleep } from "node:timers/promises";

const PATIENCE_MS = 45_000;
const INTERVAL_MS = 20;

/** Asks until there is an answer. The time is long, since tests share their machine. */
export async function waitUntil<T>(
  what: string | (() => string),
  look: () => T | Promise<T>,
): Promise<Exclude<T, false | null | undefined>> {
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    const found = await look();
    if (found) return found as Exclude<T, false | null | undefined>;
    if (performance.now() > deadline)
      throw new Error(`Gave up waiting for ${typeof what === "string" ? what : what()}.`);
    await sleep(INTERVAL_MS);
  }
}
