export const UPDATE_CHECK_WATCHDOG_MS = 90_000;
/** Of silence: each progress report starts it anew. */
export const UPDATE_DOWNLOAD_WATCHDOG_MS = 120_000;
/** For the system's own preparation, and from the hand-over to the installer until this process is gone. */
export const UPDATE_WATCHDOG_MS = 30_000;

/** The work's outcome, or a rejection once the time is over. The work itself goes on, unseen. */
export async function withUpdateWatchdog<Result>(
  work: Promise<Result>,
  limitMs: number,
  onTimeout: () => void,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      onTimeout();
      reject(new Error("Update watchdog timed out"));
    }, limitMs);
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
