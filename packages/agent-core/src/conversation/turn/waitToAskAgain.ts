import type { ModelError } from "../../ground/model/TurnModel.ts";
import type { Run } from "./Run.ts";

/** In seconds, before each further attempt. */
const PAUSES = [3, 5, 10, 20, 40, 60, 60, 120, 120, 120];
/** A service that asks for a longer wait, as for a day's quota that is used up, is as good as away. */
const LONGEST_PAUSE_SECONDS = 300;
const WORTH_TELLING_SECONDS = 5;
/** With these a service refuses a question while it has others. One that is away doesn't come back when those end. */
const BUSY = ["MODEL_RATE_LIMITED", "MODEL_SERVICE_FAILED"];

/** After the attempt that has failed so. Throws its error when another one isn't worth it. */
export async function waitToAskAgain(run: Run, error: ModelError, attempt: number): Promise<void> {
  const { modelQueue, surroundings } = run.services;
  const pauses = PAUSES.slice(0, retriesAfter(error, run));
  const attempts = { attempt: attempt + 1, maxAttempts: Math.max(pauses.length, attempt) + 1 };
  if (BUSY.includes(error.code) && modelQueue.isTakenFor(run)) {
    run.emitCustom({ name: "MODEL_RETRY_STATUS", value: attempts });
    return modelQueue.waitFor(run);
  }
  const seconds = Math.max(pauses[attempt - 1] ?? Number.POSITIVE_INFINITY, error.retryAfterSeconds);
  if (seconds > LONGEST_PAUSE_SECONDS || !mayPass(error, run)) throw error;
  const value = { ...attempts, ...(seconds >= WORTH_TELLING_SECONDS && { pauseSeconds: seconds }) };
  run.emitCustom({ name: "MODEL_RETRY_STATUS", value });
  await surroundings.pause(seconds * 1_000, run.signal);
}

/** Nobody sits before a scheduled run, and a sub-agent that has failed can't go on. */
export const hasRetryButton = ({ isAttended, parent }: Run) => isAttended && !parent;

function retriesAfter({ code }: ModelError, run: Run): number {
  if (!hasRetryButton(run) || code === "MODEL_LOADING") return PAUSES.length;
  // Most such limits count by the minute.
  return code === "MODEL_RATE_LIMITED" ? 5 : 2;
}

/** Right after a computer has woken, the sign-in may not have been renewed yet. Some gateways lose a model for minutes. */
const mayPass = ({ retryable, code }: ModelError, { isAttended }: Run) =>
  retryable || (!isAttended && ["MODEL_UNAUTHORIZED", "USER_TENANT_MODEL_UNAVAILABLE"].includes(code));
