/*
 * Decides ahead of the bootstrap whether the data of an earlier product are taken over. A notice
 * about the profile comes first, then a check for a candidate, then the question to the user.
 * Agreeing copies nothing yet: it records the answer and sets a migration phase on the bootstrap,
 * which needs the opened database and so must be set before `run()`. Declining is recorded as
 * well, while quitting leaves the state file as it is. The phase gathers an outcome as its steps
 * end, so that the user can be told what is missing even when a step fails.
 */
import type { Database } from "@korvane/db";
import type { ReleaseChannel } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import { mainCommonTexts } from "#shared/i18n/mainTexts.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";
import type { ChosenProfile } from "../app/bootstrap/recoveryProfile.ts";
import { showRecoveryProfileNotice } from "../data-transfer/importNotices.ts";
import type { TransferJobs } from "../data-transfer/inTransferWorker.ts";
import { checkLegacyMigrationCandidate, type LegacyMigrationCandidate } from "./checkLegacyMigrationCandidate.ts";
import {
  type LegacyMigrationState,
  transitionLegacyMigrationState,
  writeLegacyMigrationState,
} from "./legacyMigrationState.ts";
import { migrationTexts } from "./migrationTexts.ts";
import { runLegacyMigration } from "./runLegacyMigration.ts";
import { type MigrationOutcome, showWhatIsMissing } from "./showWhatIsMissing.ts";

export interface StartupMigrationParts {
  shell: Pick<Shell, "app" | "dialogs" | "desktop">;
  profile: ChosenProfile;
  channel: ReleaseChannel;
  /** In a thread of their own: what they read can be large, and the watchdogs wait for this one. */
  transferJobs: Pick<TransferJobs, "exportLegacyDatabaseSnapshot" | "migrateConversationStores">;
  log: Logger;
}

/**
 * `phases` has to stay writable, because the migration phase is added to a bootstrap that exists
 * already.
 */
interface MigratingBootstrap {
  phases: { migration?(services: { sqlite: Database }): Promise<void> };
  run(): Promise<void>;
}

/**
 * The order is that of the buttons in `askWhatToDo`, whose index picks the answer: button 1 gives
 * "start-fresh". Change both together.
 */
const ANSWERS = ["migrate", "start-fresh", "quit"] as const;

/** Before a fresh profile is used for the first time, offers to take over the earlier product's data. */
export async function runStartupMigrationPrompt(
  bootstrap: MigratingBootstrap,
  parts: StartupMigrationParts,
): Promise<void> {
  const { shell, profile, log } = parts;
  // A failed notice or offer is only logged, and the app starts without a migration. `run()`
  // stands outside the `try`, so its own errors reach the caller.
  try {
    await showRecoveryProfileNotice(profile, parts);
    if ((await offerMigration(bootstrap, parts)) === "quit") {
      // Without the return, the bootstrap would go on opening the profile while the app is
      // quitting.
      shell.app.quit();
      return;
    }
  } catch (error) {
    log.error("[migration] startup migration preparation failed", error);
  }
  await bootstrap.run();
}

/**
 * Gives the user's answer, or undefined when there was nothing to ask. The caller tells only
 * "quit" apart.
 */
async function offerMigration(bootstrap: MigratingBootstrap, parts: StartupMigrationParts) {
  const { shell, profile, channel, log } = parts;
  // The data would land in the user's own profile, which is being kept as it is.
  if (profile.onRecoveryProfile) return;
  const candidate = checkLegacyMigrationCandidate(channel, shell.app.path("appData"));
  if (candidate.kind !== "candidate") {
    if (candidate.reason === "insufficient-space" && candidate.isNew) {
      // Not awaited, so that the start doesn't wait until the message is closed. The `try` of the
      // caller can't see a failure here, hence the separate `catch`.
      void tellOfMissingRoom(shell).catch((error) => log.warn("[migration] failed to tell of missing room", error));
    }
    return;
  }

  const answer = await askWhatToDo(shell, candidate);
  if (answer === "migrate") {
    // Written before the phase is set: if the write throws, no migration runs in this start. The
    // confirmed state then replaces the candidate's older one, since the migration goes on from
    // the state that it is given.
    const confirmed = enter("confirmed", candidate);
    bootstrap.phases.migration = ({ sqlite }) => migrate({ ...candidate, state: confirmed }, sqlite, parts);
  } else if (answer === "start-fresh") {
    enter("declined", candidate);
  }
  return answer;
}

async function askWhatToDo(
  { app, dialogs }: StartupMigrationParts["shell"],
  { state, isProfileUsed }: LegacyMigrationCandidate,
): Promise<(typeof ANSWERS)[number]> {
  const again = migrationTexts(app.locale());
  const texts = mainCommonTexts[normalizeUiLanguage(app.locale())];
  // Any other status than "discovered" selects the wording for a question that is put again.
  const isRepeated = state.status !== "discovered";
  // After an update, the version before must not take the wait, or what follows it, for a hang.
  app.tellLauncher("waiting");
  // Cancelling stands for button 2, which quits and leaves the decision open. A used profile
  // changes only the label of button 1, not its meaning.
  const { button } = await dialogs.message({
    type: "info",
    title: texts.migrationLocalDataTitle,
    message: isRepeated ? again("againMessage") : texts.migrationLocalDataMessage,
    detail: isRepeated ? again("againDetail") : texts.migrationLocalDataDetail,
    buttons: [
      texts.migrationAndContinue,
      isProfileUsed ? again("continueWithout") : texts.migrationStartFresh,
      texts.migrationQuit,
    ],
    defaultId: 0,
    cancelId: 2,
  });
  // An index outside 0 to 2 also counts as "quit", the one answer that records nothing.
  return ANSWERS[button] ?? "quit";
}

/** The data are offered as soon as a start finds the room. */
async function tellOfMissingRoom({ app, dialogs }: StartupMigrationParts["shell"]): Promise<void> {
  const t = migrationTexts(app.locale());
  await dialogs.message({
    type: "warning",
    title: mainCommonTexts[normalizeUiLanguage(app.locale())].migrationLocalDataTitle,
    message: t("noRoomMessage"),
    detail: t("noRoomDetail"),
    buttons: [t("continue")],
  });
}

/**
 * Moves the state on and writes it to disk before returning it, so the caller never works with a
 * state that wasn't stored.
 */
function enter(status: "confirmed" | "declined", { state, statePath }: LegacyMigrationCandidate): LegacyMigrationState {
  // The last launch may have ended right after the same answer.
  if (state.status === status) return state;
  const next = transitionLegacyMigrationState(state, status, Date.now());
  writeLegacyMigrationState(statePath, next);
  return next;
}

async function migrate(
  candidate: LegacyMigrationCandidate,
  database: Database,
  { shell, transferJobs, log }: StartupMigrationParts,
): Promise<void> {
  const { state, statePath, sourceDatabasePath, targetUserDataDir: stagingDir } = candidate;
  const { sourceUserDataDir, sourceAgentHome, targetAgentHome } = candidate;
  // Filled in step by step: what is still false or unset at the end is what didn't get done.
  const outcome: MigrationOutcome = { hasRows: false };
  const migrating = runLegacyMigration(state, {
    database,
    async readLegacyRows() {
      const rows = await transferJobs.exportLegacyDatabaseSnapshot({ sourceDatabasePath, stagingDir });
      // Set only after the export has ended, so a failed export leaves it false.
      outcome.hasRows = true;
      return rows;
    },
    async moveConversations() {
      const homes = { sourceUserDataDir, sourceAgentHome, targetAgentHome, stagingDir };
      const conversations = await transferJobs.migrateConversationStores(homes);
      // Kept before the error below is thrown, since the report to the user needs it in that case
      // too.
      outcome.conversations = conversations;
      const { summary, failures, failedStores } = conversations;
      log.info("[migration] tenant conversation stores:", summary);
      for (const failure of failures) log.warn("[migration] a conversation store was left out:", failure);
      // Single failures are logged, but one failed store is enough to fail the whole step.
      if (failedStores > 0) throw new Error(`${failedStores} conversation stores could not be copied`);
    },
    persist: (next) => writeLegacyMigrationState(statePath, next),
    now: Date.now,
  });
  // Waits for the end without throwing, so that the report is shown after a failure too.
  await Promise.allSettled([migrating]);
  await showWhatIsMissing(outcome, shell).catch((error) =>
    log.warn("[migration] failed to tell what is missing", error),
  );
  // Passes on a failure of the migration, which `allSettled` held back, to whoever runs the phase.
  await migrating;
}
