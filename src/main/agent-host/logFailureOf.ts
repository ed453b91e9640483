import type { Logger } from "#shared/logging/Logger.ts";

/** Starts side work at once. Whether it throws or rejects, the agent host only logs it and goes on. */
export async function logFailureOf(work: () => unknown, log: Logger, message: string): Promise<void> {
  try {
    await work();
  } catch (error) {
    log.error(message, error);
  }
}
