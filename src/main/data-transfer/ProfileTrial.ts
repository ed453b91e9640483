import { closeDatabase, type Database } from "@korvane/db";
import type { Shell } from "@korvane/shell";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import type { AgentRef } from "../agent-host/AgentRef.ts";
import { logFailureOf } from "../agent-host/logFailureOf.ts";
import {
  type ChosenProfile,
  relaunchIntoRecoveryProfile,
  stripRecoveryFlags,
  VERIFY_RESTORED_DATA_FLAG,
} from "../app/bootstrap/recoveryProfile.ts";
import type { WriteGate } from "../app/lifecycle/WriteGate.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";
import { showSetAsideNotice } from "./importNotices.ts";
import { markDataTransferAgentHealthy, recoverDataTransfer } from "./replaceProfile.ts";
import { readDataTransferJournal } from "./transferJournal.ts";

export interface ProfileTrialParts {
  shell: Pick<Shell, "app" | "dialogs" | "desktop">;
  profile: ChosenProfile;
  userDataDir: string;
  /** Of this launch, without the executable. */
  args: readonly string[];
  agentRef: Pick<AgentRef, "shutdown">;
  browserMode: Pick<BrowserMode, "blockLaunches" | "closeAllBrowserRuntimes">;
  writeGate: Pick<WriteGate, "enter">;
  getMainDatabase(): Database | undefined;
  /** The window's, once it is served. */
  whenLanguageTold(): Promise<UiLanguage>;
  log: Logger;
}

/**
 * A profile that was imported, or restored after a failed import, is on trial until the agent has loaded a context on
 * it. If the agent can't, an imported profile gives way to the old one, and a restored one to the recovery profile.
 */
export class ProfileTrial {
  private readonly steps = new SerialQueue();
  /** The application is about to start again on another profile. */
  private hasGivenUp = false;

  constructor(private readonly parts: ProfileTrialParts) {}

  onAgentContextReady(): Promise<void> {
    const { userDataDir, profile } = this.parts;
    const language = this.parts.whenLanguageTold();
    return this.inTurn(async () => {
      const setAside = await markDataTransferAgentHealthy({ userDataDir });
      profile.verifyRestoredData = false;
      if (setAside) void language.then((told) => showSetAsideNotice(setAside, this.parts, userDataDir, told));
    });
  }

  onAgentContextFailed(): Promise<void> {
    return this.inTurn(() => this.judgeFailure());
  }

  private inTurn(step: () => Promise<void>): Promise<void> {
    return this.steps.run("journal", async () => {
      if (!this.hasGivenUp) await step();
    });
  }

  private async judgeFailure(): Promise<void> {
    const { userDataDir, profile } = this.parts;
    try {
      const journal = await readDataTransferJournal(userDataDir);
      switch (journal?.phase) {
        case undefined:
        case "prepared":
        case "committed":
          if (profile.verifyRestoredData) throw new Error("Restored data failed Agent health verification");
          return;
        // The old profile is in use, or the new one has proved itself: the failure has another cause.
        case "commit-pending":
        case "agent-healthy":
          return;
        default:
          await this.restoreOldProfile();
      }
    } catch (error) {
      this.hasGivenUp = relaunchIntoRecoveryProfile(error, { ...this.parts, app: this.parts.shell.app });
    }
  }

  private async restoreOldProfile(): Promise<void> {
    const { shell, userDataDir, args, agentRef, browserMode, writeGate, getMainDatabase, log } = this.parts;
    // For good: what was written now, such as a renewed session, would land in the old profile.
    const writesEnded = raceWithTimeout(() => writeGate.enter());
    browserMode.blockLaunches();
    const stillOpen = "[data-transfer] browsers may still be open during the rollback:";
    await logFailureOf(() => browserMode.closeAllBrowserRuntimes(), log, stillOpen);
    await agentRef.shutdown();
    await writesEnded;
    const database = getMainDatabase();
    if (database) closeDatabase(database);

    const recovery = await recoverDataTransfer({ userDataDir });
    if (recovery !== "rolled-back") throw new Error(`Unexpected import recovery result: ${recovery}`);
    log.error("[data-transfer] imported data failed Agent health check; restored previous data");
    this.hasGivenUp = true;
    shell.app.relaunch([...stripRecoveryFlags(args), VERIFY_RESTORED_DATA_FLAG]);
    shell.app.quit();
  }
}
