import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { TransferJobs } from "../../data-transfer/inTransferWorker.ts";
import { commitDataTransfer, recoverDataTransfer, takeUpNextImport } from "../../data-transfer/replaceProfile.ts";
import type { UserDataPaths } from "../userDataPaths.ts";

/** The profile may be half replaced, so the application must not run on it. */
export class DataTransferRecoveryFailure extends Error {
  override readonly name = "DataTransferRecoveryFailure";
  readonly code = "DATA_TRANSFER_RECOVERY_FAILED";

  constructor(cause: unknown) {
    super("Unable to recover interrupted data import", { cause });
  }
}

/**
 * Before the database opens: commits an import that the last launch staged, or cleans up after one it didn't finish.
 * A commit that failed but left the original profile whole doesn't stop start-up; its error is kept for the user.
 */
export async function settleInterruptedImport(
  { userDataDir, dbPath }: UserDataPaths,
  { transferJobs, log }: { transferJobs: Pick<TransferJobs, "assertSoundMainDatabase">; log: Logger },
): Promise<{ pendingDataTransferCommitError?: unknown }> {
  const assertSound = () => transferJobs.assertSoundMainDatabase(dbPath);
  const isSound = () =>
    assertSound().then(
      () => true,
      () => false,
    );

  async function commit() {
    try {
      await commitDataTransfer({ userDataDir, verifyNewData: assertSound });
      return {};
    } catch (error) {
      const recoveryAfterFailedCommit = await recoverDataTransfer({ userDataDir });
      if (recoveryAfterFailedCommit !== "pending-commit" && recoveryAfterFailedCommit !== "rolled-back") throw error;
      const details = { error: errorMessage(error), recoveryAfterFailedCommit };
      log.warn("[data-transfer] cold-start import did not commit; original profile retained", details);
      return { pendingDataTransferCommitError: error };
    }
  }

  try {
    await takeUpNextImport({ userDataDir });
    const recovery = await recoverDataTransfer({ userDataDir, verifyNewData: isSound });
    return recovery === "pending-commit" ? await commit() : {};
  } catch (cause) {
    throw new DataTransferRecoveryFailure(cause);
  }
}
