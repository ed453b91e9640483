const TICK_MS = 1_000;
const SLEEP_JUMP_MS = 2_000;

/** The monotonic clock stands still while the machine sleeps and the wall clock doesn't, so we learn of it on waking. */
export function noticeSleep(onAwake: () => void): NodeJS.Timeout {
  let lead = Date.now() - performance.now();
  return setInterval(() => {
    const previousLead = lead;
    lead = Date.now() - performance.now();
    if (lead - previousLead > SLEEP_JUMP_MS) onAwake();
  }, TICK_MS).unref();
}
