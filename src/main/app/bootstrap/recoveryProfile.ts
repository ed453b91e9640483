import type { App } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";

/** Runs on an empty profile beside the user's own, which a failed import has left unusable. */
export const DATA_RECOVERY_FLAG = "--quorell-data-recovery";
/** The last launch imported or restored the profile, and the agent hasn't yet shown that it can load it. */
export const VERIFY_RESTORED_DATA_FLAG = "--quorell-verify-restored-data";

export interface ChosenProfile {
  readonly onRecoveryProfile: boolean;
  readonly primaryUserDataDir: string;
  /** Cleared once the agent has loaded its context. */
  verifyRestoredData: boolean;
}

/** Before anything touches the user-data folder, the single-instance lock included. */
export function chooseProfile(app: App, args: readonly string[]): ChosenProfile {
  const onRecoveryProfile = args.includes(DATA_RECOVERY_FLAG);
  const primaryUserDataDir = app.path("userData");
  if (onRecoveryProfile) {
    app.setName(`${app.name()} Recovery`);
    app.setUserData(`${primaryUserDataDir} Recovery`);
  }
  return { onRecoveryProfile, primaryUserDataDir, verifyRestoredData: args.includes(VERIFY_RESTORED_DATA_FLAG) };
}

/** False when this already is the recovery profile, so that there is nowhere left to go. */
export function relaunchIntoRecoveryProfile(
  failure: unknown,
  { app, args, profile, log }: { app: App; args: readonly string[]; profile: ChosenProfile; log: Logger },
): boolean {
  if (profile.onRecoveryProfile) return false;
  log.error("[data-transfer] unable to recover primary data; using safe profile", {
    errorType: errorName(failure),
    message: errorMessage(failure),
    primaryUserDataDir: profile.primaryUserDataDir,
  });
  app.relaunch(withDataRecoveryFlag(args));
  app.quit();
  return true;
}

export function stripRecoveryFlags(args: readonly string[]): string[] {
  return args.filter((argument) => argument !== DATA_RECOVERY_FLAG && argument !== VERIFY_RESTORED_DATA_FLAG);
}

export function withDataRecoveryFlag(args: readonly string[]): string[] {
  return [...stripRecoveryFlags(args), DATA_RECOVERY_FLAG];
}
