import { basename } from "node:path";
import type { Shell } from "@korvane/shell";
import en from "#resources/i18n/more/en/files.json";
import zh from "#resources/i18n/more/zh-CN/files.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { runsWhenOpened } from "./programFiles.ts";
import { revealInFolder } from "./revealInFolder.ts";

/**
 * Gives the reason why the file wasn't opened, else an empty text. Downloads and links in the agent's text end up here,
 * so a click must never start a program.
 */
export async function openFile(shell: Shell, path: string, language: UiLanguage): Promise<string> {
  if (!(await runsWhenOpened(path, shell.platform))) return shell.desktop.openPath(path);
  await revealInFolder(shell, path);
  return textLookup({ en, "zh-CN": zh }, language)("programRevealed", { name: basename(path) });
}
