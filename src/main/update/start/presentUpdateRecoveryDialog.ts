/*
 * Puts the choice to the user after an update failed to arrive, and ends in one of two ways: the
 * promise resolves for a new try, or the application exits. The wish to exit travels as a thrown
 * ExitRequest, which the exported function tells apart from real errors. A real error is logged
 * and recorded, and a download address is opened without a dialog before the exit. The marker is
 * cleared only on a retry, so the other ways out leave it for the next start.
 */
import type { Shell } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import type { UpdateDownloadLinks } from "#shared/update/updateRecords.ts";
import type { UpdateHelperOutcome } from "../install/WindowsUpdateHelper.ts";
import type { PendingUpdateFile, PendingUpdateMarker } from "../journal/PendingUpdateFile.ts";
import type { UpdateRecorder } from "../journal/UpdateRecorder.ts";
import { updateDialogTexts } from "../updateDialogTexts.ts";

export interface MissedUpdate {
  marker: PendingUpdateMarker;
  links: UpdateDownloadLinks;
  helperOutcome?: UpdateHelperOutcome;
}

interface RecoveryParts {
  shell: Pick<Shell, "app" | "dialogs" | "desktop">;
  pendingUpdate: PendingUpdateFile;
  recorder: UpdateRecorder;
  log: Logger;
  /** Without a shutdown, since nothing has been opened yet. */
  exitInOrder(): Promise<never>;
}

/**
 * The order of the link buttons in the dialog, and of their indexes.
 */
const LINKS = ["dmg", "pkg", "exe", "website"] as const;
type Texts = ReturnType<typeof updateDialogTexts>;

/** Asks what to do about a mandatory update that didn't arrive. Resolves only when the user wants to try again. */
export async function presentUpdateRecoveryDialog(missed: MissedUpdate, parts: RecoveryParts): Promise<void> {
  const { marker } = missed;
  parts.recorder.note("warn", "update_failed_dialog_shown", { ...idsOf(marker), attempt: marker.attempt });
  try {
    await showUpdateRecoveryDialog(missed, parts);
  } catch (error) {
    if (error instanceof ExitRequest) return parts.exitInOrder();
    parts.log.error("[pending-update] failed to show update-failed dialog:", error);
    // Recorded before the fallback is tried, so that the cause is kept whatever opening the
    // address brings.
    tell(parts, marker, "failed_dialog", "UPDATE_RECOVERY_DIALOG_FAILED", error);
    await openFallback(missed, parts);
    await parts.exitInOrder();
  }
}

/** Not an error: the way out of the dialog that ends the application. */
class ExitRequest extends Error {}

async function showUpdateRecoveryDialog(
  { marker, links, helperOutcome }: MissedUpdate,
  parts: RecoveryParts,
): Promise<void> {
  const { app, dialogs, desktop } = parts.shell;
  const t = updateDialogTexts(app.systemLocale());
  const offered = LINKS.filter((link) => links[link]);
  // Retry comes right after the links and quit after it: with only the website, they are buttons 1
  // and 2; with dmg, pkg and website, 3 and 4; without a link, 0 and 1.
  const retry = offered.length;
  await app.whenReady();
  const { button } = await dialogs.message({
    type: "warning",
    title: t("title"),
    message: t("requiredMessage"),
    detail: describe(marker, helperOutcome, t),
    buttons: [...offered.map((link) => t(link)), t("retry"), t("quit")],
    defaultId: retry,
    cancelId: retry + 1,
  });

  // An index past the links gives undefined. Of those, only the retry button means a new try;
  // whatever else comes back counts as quitting.
  const link = offered[button];
  const action = link ? "manual-download" : button === retry ? "retry-update" : "quit";
  parts.recorder.note("warn", "update_failed_dialog_action", { ...idsOf(marker), action });
  if (action === "retry-update") return parts.pendingUpdate.clear();
  if (!link) throw new ExitRequest();
  try {
    await desktop.openExternal(links[link] ?? "");
  } catch (error) {
    parts.log.warn("[pending-update] failed to open manual download link");
    tell(parts, marker, "manual_download", "UPDATE_RECOVERY_LINK_OPEN_FAILED", error);
    // Asks again without the link that failed. Each round has one link fewer, so at the latest the
    // dialog with only retry and quit ends the recursion.
    return showUpdateRecoveryDialog({ marker, links: { ...links, [link]: undefined }, helperOutcome }, parts);
  }
  throw new ExitRequest();
}

async function openFallback({ marker, links }: MissedUpdate, parts: RecoveryParts): Promise<void> {
  // The page comes before the installers. Without an address nothing is opened, and the caller
  // goes straight on to the exit.
  const address = links.website ?? links.dmg ?? links.pkg ?? links.exe;
  // An error must not leave this function, or the caller would never reach its exit.
  try {
    if (address) await parts.shell.desktop.openExternal(address);
  } catch (error) {
    parts.log.warn("[pending-update] failed to open recovery fallback");
    tell(parts, marker, "fallback_open", "UPDATE_RECOVERY_LINK_OPEN_FAILED", error);
  }
}

function tell({ recorder }: RecoveryParts, marker: PendingUpdateMarker, stage: string, code: string, error: unknown) {
  const { mandatory, channel, platform, arch } = marker;
  const facts = { ...idsOf(marker), version: marker.expectedVersion, mandatory, channel, platform, arch };
  recorder.failure(stage, code, { ...facts, status: "failed" }, { error, operation: "recovery_dialog" });
}

function idsOf({ attemptId, updateSessionId, expectedVersion }: PendingUpdateMarker) {
  return { attemptId, updateSessionId, expectedVersion };
}

function describe(marker: PendingUpdateMarker, outcome: UpdateHelperOutcome | undefined, t: Texts): string {
  const sentences = [t("detail", { attempt: marker.attempt, date: marker.firstAttemptAt })];
  // The attempt names one try and is the more exact reference; the session stands in when the
  // marker has none.
  const reference = marker.attemptId ?? marker.updateSessionId;
  // The helper's sentence already carries an id of its own, so the marker's reference is added
  // only without it.
  if (outcome) {
    const { stage, waitedMinutes, diagnosticId } = outcome;
    sentences.push(t("lastStep", { stage: t(`stages.${stage}`), minutes: waitedMinutes, id: diagnosticId }));
  } else if (reference) {
    sentences.push(t("reference", { id: reference }));
  }
  return sentences.join(" ");
}
