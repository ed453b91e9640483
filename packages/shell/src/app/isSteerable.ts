// Set only in the copy that whole-application tests make of a release (tests/buildReleases.ts).
declare const __STEERED_RELEASE__: boolean | undefined;

/** Whether a test may play the system through the environment. In what users get, nobody may. */
export function isSteerable({ isPackaged }: { isPackaged: boolean }): boolean {
  return !isPackaged || (typeof __STEERED_RELEASE__ !== "undefined" && __STEERED_RELEASE__);
}
