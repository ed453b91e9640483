import { randomInt } from "node:crypto";

const HIGHEST_REAL_PID = 2 ** 22;

/** A pid that no process can have, so that code under test which signals it hits nobody. */
export function unusedPid(): number {
  return randomInt(HIGHEST_REAL_PID + 1, 2 ** 30);
}
