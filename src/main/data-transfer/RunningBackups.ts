import type { Shell } from "@korvane/shell";
import en from "#resources/i18n/more/en/backup.json";
import zhCN from "#resources/i18n/more/zh-CN/backup.json";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";

const WAIT = 0;

interface RunningBackupsParts {
  dialogs: Pick<Shell["dialogs"], "message">;
  getLanguage(): UiLanguage;
  /** The system ends the session, or the process: it waits for nobody's answer. */
  endOfSession: AbortSignal;
  log: Logger;
}

/** From the page's request to the finished file. Whatever would end one asks here first. */
export class RunningBackups {
  private readonly running = new Set<Promise<unknown>>();
  private question: Promise<void> | undefined;

  constructor(private readonly parts: RunningBackupsParts) {}

  async make<Result>(backup: () => Promise<Result>): Promise<Result> {
    const making = backup();
    this.running.add(making);
    try {
      return await making;
    } finally {
      this.running.delete(making);
    }
  }

  async allMade(): Promise<void> {
    while (this.running.size > 0) await Promise.allSettled(this.running);
  }

  /** Before the application ends: returns when all are made, or at once if the user doesn't want to wait for them. */
  async letEnd(): Promise<void> {
    const { endOfSession } = this.parts;
    if (this.running.size === 0 || endOfSession.aborted) return;
    this.question ??= this.ask().finally(() => {
      this.question = undefined;
    });
    await raceWithSignal(Promise.race([this.allMade(), this.question]), endOfSession).catch(() => {});
  }

  private async ask(): Promise<void> {
    const { dialogs, getLanguage, log } = this.parts;
    const t = textLookup({ en, "zh-CN": zhCN }, getLanguage());
    try {
      const { button } = await dialogs.message({
        type: "warning",
        title: t("runningTitle"),
        message: t("runningMessage"),
        detail: t("runningDetail"),
        buttons: [t("runningWait"), t("runningEnd")],
        defaultId: WAIT,
        cancelId: WAIT,
      });
      if (button === WAIT) await this.allMade();
    } catch (error) {
      // Without a screen there is nobody to answer, and the system may be about to end.
      log.warn("[data-transfer] failed to ask about a running backup", error);
    }
  }
}
