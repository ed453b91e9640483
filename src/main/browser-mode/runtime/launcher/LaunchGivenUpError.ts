const MESSAGES = {
  LAUNCH_OVERTAKEN: "Browser launch is no longer current",
  PROFILE_BEING_CLEARED: "Browser profile is being cleared",
};

/** Nothing went wrong: the launch is no longer wanted, and isn't tried again. */
export class LaunchGivenUpError extends Error {
  override readonly name = "LaunchGivenUpError";

  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}

/** Also when a step of the launch has wrapped the error in its own. */
export function wasLaunchGivenUp(error: unknown): boolean {
  return error instanceof LaunchGivenUpError || (error instanceof Error && wasLaunchGivenUp(error.cause));
}
