import type { Authorization } from "../features/plugins/Authorization.ts";

const VALID_MS = 90 * 24 * 60 * 60 * 1000;

/** Plays the work platform, which doesn't exist here: whoever agrees is signed in with this sample account. */
export const signInOnPlatform = (now: number): Authorization => ({
  profile: { userName: "Ann Lee", email: "ann@example.com", avatarUrl: "" },
  expiresAt: now + VALID_MS,
});
