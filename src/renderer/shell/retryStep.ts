import { delay } from "es-toolkit";

const RETRY_DELAYS_MS = [500, 1000, 2000];

/** Tries the step up to four times while the signal allows. False when it gave up, which only the log hears of. */
export async function retryStep(failureText: string, signal: AbortSignal, step: () => Promise<unknown>) {
  for (let attempt = 0; !signal.aborted; attempt++) {
    try {
      await step();
      return true;
    } catch (error) {
      const delayMs = RETRY_DELAYS_MS[attempt];
      if (delayMs === undefined) {
        if (!signal.aborted) console.warn(failureText, error);
        break;
      }
      // An abort only shortens the wait.
      await delay(delayMs, { signal }).catch(() => {});
    }
  }
  return false;
}
