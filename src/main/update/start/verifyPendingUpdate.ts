/*
 * Compares the running version with the one that the last installation's marker expects, and
 * answers with success, failure or nothing to say. On the way it records the launch, the stages
 * that the Windows helper has noted, and the verdict. The marker is cleared on success and when an
 * optional update is given up; on a failure it stays on disk and is handed to the caller. The
 * helper hears of a success, and is asked for its outcome after a failure.
 */
import { systemErrorCode } from "@korvane/files";
import type { Machine } from "../feed/updateManifest.ts";
import type { UpdateHelperOutcome, UpdateHelperStages, WindowsUpdateHelper } from "../install/WindowsUpdateHelper.ts";
import type { PendingUpdateFile, PendingUpdateMarker } from "../journal/PendingUpdateFile.ts";
import type { UpdateEvent, UpdateRecorder } from "../journal/UpdateRecorder.ts";

/** Longer ago, nobody who didn't have to update is still waiting for it. */
const PENDING_UPDATE_RECENT_MS = 10 * 60_000;

/**
 * An optional update that was given up also gives "none", so that tag doesn't prove that there was
 * no marker.
 */
export type PendingUpdateVerification =
  | { tag: "none" }
  | { tag: "succeeded" }
  | { tag: "failed"; marker: PendingUpdateMarker; helperOutcome?: UpdateHelperOutcome };

interface VerificationParts {
  pendingUpdate: PendingUpdateFile;
  helper: WindowsUpdateHelper;
  recorder: UpdateRecorder;
  machine: Machine;
  runningVersion: string;
  now(): number;
}

/** Judges, once a start, whether the version that the last launch installed is the one that runs now. */
export async function verifyPendingUpdate(parts: VerificationParts): Promise<PendingUpdateVerification> {
  const { pendingUpdate, helper, recorder, machine, runningVersion, now } = parts;
  const marker = pendingUpdate.read();
  if (!marker) return { tag: "none" };
  const { expectedVersion, installTriggeredAt } = marker;
  // Both conditions are needed: a marker can hold a nonce on other platforms too, where there is
  // no Windows helper to speak to.
  const spokeToHelper = machine.platform === "win32" && marker.helperNonce !== undefined;
  const facts = factsOf(marker, machine, runningVersion);
  recorder.stage("app_launch_observed", "UPDATE_APP_LAUNCH_OBSERVED", {
    ...facts,
    phase: "app_launch",
    status: "observed",
  });
  const stages = spokeToHelper ? helper.stages(marker) : [];
  if (stages.length > 0) {
    recordInstallerStages(recorder, stages, facts);
    // Forgotten only after they have been recorded. When the marker stays, the next start would
    // otherwise report the same stages again.
    helper.forgetStages();
  }

  const triggeredAt = Date.parse(installTriggeredAt ?? "");
  // A missing or unreadable time parses to NaN and gives an unknown age, not an age of 0, which
  // would look like an installation just triggered.
  const ageMs = Number.isNaN(triggeredAt) ? undefined : now() - triggeredAt;
  const outcomeFacts = { ...facts, actualVersion: runningVersion, attempt: marker.attempt, durationMs: ageMs };
  if (runningVersion === expectedVersion) {
    const verified = { phase: "verification", status: "succeeded", outcome: "verified" };
    recorder.stage("version_verified", "UPDATE_VERSION_VERIFIED", { ...facts, ...verified });
    // Catches its own errors, so a receipt that can't be written keeps neither the marker from
    // being cleared nor the success from being recorded.
    if (spokeToHelper) await confirmToHelper(parts, marker);
    pendingUpdate.clear();
    recorder.installOutcome("succeeded", outcomeFacts);
    return { tag: "succeeded" };
  }

  // Age never lets a mandatory update go. An optional one triggered 9 minutes ago still counts as
  // failed; after 11 minutes, or with no known time, it is dropped.
  if (!marker.mandatory && (ageMs === undefined || ageMs > PENDING_UPDATE_RECENT_MS)) {
    pendingUpdate.clear();
    recorder.note("warn", "pending_update_discarded", { ...outcomeFacts, ageMs });
    return { tag: "none" };
  }
  const mismatch = { ...facts, phase: "verification", status: "failed", outcome: "mismatch" };
  recorder.stage("version_mismatch", "UPDATE_VERSION_MISMATCH", mismatch);
  const helperOutcome = spokeToHelper ? helper.outcome(marker) : undefined;
  // An outcome from the helper says only that it saw no confirmation, which is weaker than a
  // failure, so the two are recorded apart.
  recorder.installOutcome(helperOutcome ? "unconfirmed" : "failed", outcomeFacts);
  if (helperOutcome) recordHelperTimeout(recorder, helperOutcome, facts);
  return { tag: "failed", marker, ...(helperOutcome && { helperOutcome }) };
}

function factsOf(marker: PendingUpdateMarker, machine: Machine, runningVersion: string): UpdateEvent {
  // The marker's own platform and architecture win; this machine's fill in where the marker has
  // none.
  const { attemptId, updateSessionId, expectedVersion, mandatory, channel, platform, arch, releaseRevision } = marker;
  return {
    attemptId,
    updateSessionId,
    version: runningVersion,
    currentVersion: runningVersion,
    expectedVersion,
    mandatory,
    channel,
    platform: platform ?? machine.platform,
    arch: arch ?? machine.arch,
    releaseRevision,
  };
}

/** Without it the helper goes on telling the user that the start is late; the update itself has succeeded. */
async function confirmToHelper(
  { helper, recorder, runningVersion, now }: VerificationParts,
  marker: PendingUpdateMarker,
) {
  try {
    await helper.writeReceipt(marker, now());
  } catch (error) {
    const { attemptId, expectedVersion } = marker;
    const facts = { attemptId, version: expectedVersion, expectedVersion, actualVersion: runningVersion };
    const event = { ...facts, errno: systemErrorCode(error), status: "failed" };
    recorder.note("warn", "failed to write helper receipt", event);
    recorder.failure("receipt_write", "UPDATE_RECEIPT_WRITE_FAILED", event, { error, kind: "state_failure" });
  }
}

function recordInstallerStages(recorder: UpdateRecorder, stages: UpdateHelperStages, facts: UpdateEvent): void {
  // Parsed up front so that each stage is measured from the one before it. Stages at 10:00:00 and
  // 10:00:05 give no duration for the first and 5000 ms for the second; a clock that was set back
  // gives 0 instead of a negative time.
  const times = stages.map(({ at }) => Date.parse(at));
  for (const [index, { stage, at }] of stages.entries()) {
    const [previous, time] = [times[index - 1], times[index] ?? 0];
    recorder.stage(stage, "UPDATE_INSTALLER_STAGE", {
      ...facts,
      version: facts.expectedVersion,
      phase: "installer_stage",
      status: "completed",
      occurredAt: at,
      ...(previous !== undefined && { durationMs: Math.max(0, time - previous) }),
    });
  }
}

function recordHelperTimeout(recorder: UpdateRecorder, outcome: UpdateHelperOutcome, facts: UpdateEvent): void {
  const { stage, waitedMinutes, diagnosticId, expectedVersion } = outcome;
  // The later keys replace those of the facts: the helper's diagnostic id becomes the attempt, and
  // the expected version takes the place of the running one. A wait of 2 minutes is recorded as
  // 120000 ms.
  const event = {
    ...facts,
    attemptId: diagnosticId,
    version: expectedVersion,
    phase: "helper_timeout",
    status: "unconfirmed",
    durationMs: waitedMinutes * 60_000,
  };
  recorder.stage(stage, "UPDATE_HELPER_TIMEOUT", event);
  const message = "Windows update helper did not confirm the new app launch";
  recorder.failure("helper_timeout", "UPDATE_HELPER_TIMEOUT", { ...event, message, lastStage: stage, waitedMinutes });
}
