import { readJsonFile, replaceFile } from "@korvane/files";
import type { MissingSoftware, Shell } from "@korvane/shell";
import en from "#resources/i18n/more/en/missingSoftware.json";
import zhCN from "#resources/i18n/more/zh-CN/missingSoftware.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";

export const MISSING_SOFTWARE_TEXTS = { en, "zh-CN": zhCN };

interface NoticeParts {
  shell: Pick<Shell, "dialogs" | "notifications">;
  /** The file that keeps the keyring's install command once the user has seen it. */
  keyringNoticePath: string;
  getLanguage(): UiLanguage;
  log: Logger;
}

/**
 * Tells the user what to install. The keyring is missed at every start, so it is told of once and for all. The others
 * are missed when a click has just done nothing, and are told of once in each run.
 */
export class MissingSoftwareNotices {
  private readonly toldCommands = new Set<string>();

  constructor(private readonly parts: NoticeParts) {}

  async tell(missing: MissingSoftware): Promise<void> {
    const { feature, installCommand } = missing;
    if (this.toldCommands.has(installCommand)) return;
    this.toldCommands.add(installCommand);
    try {
      const wasShown = await (feature === "keyring" ? this.tellOfKeyring(missing) : this.notify(missing));
      if (!wasShown) this.toldCommands.delete(installCommand);
    } catch (error) {
      this.parts.log.warn("[missing-software] the notice failed:", error);
    }
  }

  private async tellOfKeyring(missing: MissingSoftware): Promise<boolean> {
    const { shell, keyringNoticePath, getLanguage } = this.parts;
    const command = missing.installCommand;
    if (readJsonFile(keyringNoticePath) === command) return true;
    const t = textLookup(MISSING_SOFTWARE_TEXTS, getLanguage());
    const box = { title: t("keyring.title"), message: t("keyring.message"), detail: t("keyring.detail", { command }) };
    const wasShown = await shell.dialogs.message({ type: "warning", ...box, buttons: [t("ok")] }).then(
      () => true,
      // Dialogs may be missing as well.
      () => this.notify(missing),
    );
    if (wasShown) await replaceFile(keyringNoticePath, JSON.stringify(command));
    return wasShown;
  }

  /** A notification needs nothing but a window. Settles when it has gone. */
  private notify({ feature, installCommand: command }: MissingSoftware): Promise<boolean> {
    const t = textLookup(MISSING_SOFTWARE_TEXTS, this.parts.getLanguage());
    const content = { title: t(`${feature}.title`), body: t("install", { command }) };
    const notification = this.parts.shell.notifications.show(content);
    return new Promise((resolve) => {
      notification.on("click", () => resolve(true));
      notification.on("close", () => resolve(true));
      notification.on("failed", () => resolve(false));
    });
  }
}
