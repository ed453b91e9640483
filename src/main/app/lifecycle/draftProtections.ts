import type { Platform } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import {
  createDraftSaveProtection,
  type DraftSaveOptions,
  type ProtectedWork,
  type WorkInTurn,
} from "./draftSaveProtection.ts";
import type { DraftSaveRequester } from "./draftSaveRequester.ts";

const MAC_UPDATE_SAVE_TIMEOUT_MS = 2000;
const UPDATE_RELEASE_DELAY_MS = 30_000;

/** For session changes and exports. With `isImport`, unsaved drafts cancel the work, and after it only a quit runs. */
export type WithDraftSaveProtection = <Result>(work: ProtectedWork<Result>, isImport?: boolean) => Promise<Result>;
type Protection = <Result>(work: WorkInTurn<Result>) => Promise<Result>;

/** The three ways into one queue of lifecycle operations. */
export interface DraftProtections {
  withDraftSaveProtection: WithDraftSaveProtection;
  withDraftSaveProtectionForUpdate: Protection;
  withDraftSaveProtectionForQuit: Protection;
}

interface DraftProtectionParts {
  platform: Platform;
  log: Logger;
  /** Before anything that ends the process. */
  letBackupsEnd(): Promise<void>;
}

export function createDraftProtections(
  requester: Pick<DraftSaveRequester, "acquire">,
  { platform, log, letBackupsEnd }: DraftProtectionParts,
): DraftProtections {
  const warnAndContinue = (warning: string) => (failure: unknown) => {
    log.warn(warning, failure);
    return "continue" as const;
  };
  const protect = createDraftSaveProtection({
    acquire: () => requester.acquire(),
    choose: warnAndContinue("[drafts] Failed to persist drafts before a lifecycle operation"),
  });

  const forImport: DraftSaveOptions = { choose: () => "cancel", keepFrozenOnSuccess: true, haltAfterSuccess: true };
  const forUpdate: DraftSaveOptions = {
    keepFrozenOnSuccess: true,
    onRetainedRelease: (release) => setTimeout(release, UPDATE_RELEASE_DELAY_MS).unref(),
  };
  // The system's updater quits when it is ready, however long that takes: drafts and lock are held until then.
  const forMacUpdate: DraftSaveOptions = {
    acquire: () => requester.acquire({ timeoutMs: MAC_UPDATE_SAVE_TIMEOUT_MS }),
    choose: warnAndContinue("[drafts] Failed to persist drafts before update"),
    priority: true,
    keepFrozenOnSuccess: true,
    onRetainedRelease: () => {},
  };

  return {
    withDraftSaveProtection: (work, isImport = false) => protect(work, isImport ? forImport : {}),
    async withDraftSaveProtectionForUpdate(work) {
      await letBackupsEnd();
      return protect(work, platform === "darwin" ? forMacUpdate : forUpdate);
    },
    async withDraftSaveProtectionForQuit(work) {
      await letBackupsEnd();
      return protect(work, { allowWhenHalted: true });
    },
  };
}
