/*
 * Holds the state of a restore and talks to the main process for it. A pick goes from "validating"
 * to "verified", the user's tick makes it "confirmed", and importing is possible from there alone.
 * Requests are numbered so that an answer overtaken by a later request or a reset changes nothing
 * in the state.
 */
import { useRef, useState } from "react";
import type { BackupPathToken, BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import { type BackupTexts, describeBackupImportFailure, showBackupFailure } from "./backupFailures.ts";

export interface VerifiedBackup {
  status: "verified" | "confirmed" | "importing";
  file: BackupPathToken;
  preview: BackupPreview;
}

type RestoreState =
  /** The file, if there is one, has been refused. */
  { status: "empty"; file?: BackupPathToken } | { status: "validating"; file: BackupPathToken } | VerifiedBackup;

const EMPTY: RestoreState = { status: "empty" };

/** The way from picking a backup to the restart that imports it. */
export function useBackupRestore(t: BackupTexts) {
  const [state, setState] = useState<RestoreState>(EMPTY);
  // A ref, because a running request must see the current number and not the one of its own
  // render. If request 2 starts while 1 is waiting, 1 finds 1 !== 2 and gives way.
  const newestRequest = useRef(0);

  /** Returns whether the request is still the newest. */
  function beginRequest(): () => boolean {
    const request = ++newestRequest.current;
    return () => request === newestRequest.current;
  }

  async function pick(): Promise<void> {
    const isNewest = beginRequest();
    // The validation under way has just been outdated and will no longer report. Without this,
    // cancelling the picker would leave "validating" standing for good.
    if (state.status === "validating") setState(EMPTY);
    let file: BackupPathToken | undefined;
    try {
      file = (await window.dataTransferAPI.pickImportPath()) ?? undefined;
      if (!file || !isNewest()) return;
      setState({ status: "validating", file });
      const preview = await window.dataTransferAPI.preflightImport({ backupPathId: file.id });
      if (isNewest()) setState({ status: "verified", file, preview });
    } catch (error) {
      if (!isNewest()) return;
      setState({ status: "empty", file });
      showBackupFailure(describeBackupImportFailure(error, "preflight", t));
    }
  }

  async function importAndRestart(): Promise<void> {
    if (state.status !== "confirmed") return;
    const isNewest = beginRequest();
    setState({ ...state, status: "importing" });
    try {
      // The hash ties the import to the content that was previewed.
      const request = { backupPathId: state.file.id, expectedBackupSha256: state.preview.backupSha256 };
      await window.dataTransferAPI.importData(request);
    } catch (error) {
      // This is the confirmed state from before the call, so the user can retry without ticking
      // again. The failure is shown even if the state has moved on.
      if (isNewest()) setState(state);
      showBackupFailure(describeBackupImportFailure(error, "import", t));
    }
  }

  function setConfirmed(confirmed: boolean): void {
    if ("preview" in state) setState({ ...state, status: confirmed ? "confirmed" : "verified" });
  }

  function reset(): void {
    beginRequest();
    setState(EMPTY);
  }

  return { state, pick, setConfirmed, importAndRestart, reset };
}
