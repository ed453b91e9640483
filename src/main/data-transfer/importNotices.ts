import type { Shell } from "@korvane/shell";
import en from "#resources/i18n/more/en/backup.json";
import zhCN from "#resources/i18n/more/zh-CN/backup.json";
import { errorMessage } from "#shared/errorMessage.ts";
import { errorName } from "#shared/errorName.ts";
import { mainCommonTexts } from "#shared/i18n/mainTexts.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { normalizeUiLanguage, type UiLanguage } from "#shared/uiLanguage.ts";
import type { ChosenProfile } from "../app/bootstrap/recoveryProfile.ts";
import { cancelStagedImport } from "./replaceProfile.ts";

const TEXTS = { en: { ...mainCommonTexts.en, ...en }, "zh-CN": { ...mainCommonTexts["zh-CN"], ...zhCN } };

interface NoticeParts {
  shell: Pick<Shell, "app" | "dialogs" | "desktop">;
  log: Logger;
}

interface Notice {
  /** The beginning of its texts' keys. */
  topic: "migrationPending" | "migrationRecovery" | "setAside";
  /** The buttons in their order, each with what it does. */
  answers: { text: keyof (typeof TEXTS)["zh-CN"]; choose(): Promise<unknown> }[];
  /** What Enter and Escape mean. */
  harmlessAnswer: number;
  /** What the detail names as "{{folder}}" and the like. */
  places?: Record<string, string>;
}

const goOn = async () => {};

/** A staged import could not be committed at this start. It is tried again at the next, unless the user gives it up. */
export async function showPendingImportNotice(
  commitError: unknown,
  parts: NoticeParts,
  userDataDir: string,
): Promise<void> {
  const openFolder = () => openDataFolder(userDataDir, "data directory", parts);
  await showNotice(parts.shell, {
    topic: "migrationPending",
    answers: [
      { text: "migrationContinueUsingCurrentData", choose: goOn },
      { text: "migrationCancelPendingImport", choose: () => cancelStagedImport({ userDataDir }) },
      { text: "migrationOpenDataDirectory", choose: openFolder },
    ],
    harmlessAnswer: 0,
  }).catch((error) => {
    const messages = { commitError: errorMessage(commitError), noticeError: errorMessage(error) };
    parts.log.warn("[data-transfer] failed to show pending import notice", messages);
  });
}

/** Says why the application looks new, and where the user's data is. Only on the recovery profile. */
export async function showRecoveryProfileNotice(
  { onRecoveryProfile, primaryUserDataDir }: ChosenProfile,
  parts: NoticeParts,
): Promise<void> {
  if (!onRecoveryProfile) return;
  const openFolder = () => openDataFolder(primaryUserDataDir, "original data directory", parts);
  await showNotice(parts.shell, {
    topic: "migrationRecovery",
    answers: [
      { text: "migrationOpenDataDirectory", choose: openFolder },
      { text: "migrationContinueUsingRecoveryProfile", choose: goOn },
    ],
    harmlessAnswer: 1,
  }).catch((error) =>
    parts.log.warn("[data-transfer] failed to show recovery notice", { errorType: errorName(error) }),
  );
}

/** The new profile is in use, but it may come from the wrong file: says where the old one is, and how it comes back. */
export async function showSetAsideNotice(
  folder: string,
  parts: NoticeParts,
  userDataDir: string,
  language: UiLanguage,
): Promise<void> {
  const notice: Notice = {
    topic: "setAside",
    answers: [
      { text: "setAsideContinue", choose: goOn },
      { text: "migrationOpenDataDirectory", choose: () => openDataFolder(folder, "replaced data directory", parts) },
    ],
    harmlessAnswer: 0,
    places: { folder, dataFolder: userDataDir },
  };
  await showNotice(parts.shell, notice, language).catch((error) =>
    parts.log.warn("[data-transfer] failed to show set-aside notice", { errorType: errorName(error) }),
  );
}

/** Mostly before any page has told its language. */
async function showNotice(
  { app, dialogs }: NoticeParts["shell"],
  { topic, answers, harmlessAnswer, places = {} }: Notice,
  language = normalizeUiLanguage(app.locale()),
): Promise<void> {
  const texts = TEXTS[language];
  const { button } = await dialogs.message({
    type: "warning",
    title: texts[`${topic}Title`],
    message: texts[`${topic}Message`],
    detail: texts[`${topic}Detail`].replace(/{{(\w+)}}/g, (_, name) => places[name] ?? ""),
    buttons: answers.map(({ text }) => texts[text]),
    defaultId: harmlessAnswer,
    cancelId: harmlessAnswer,
  });
  await answers[button]?.choose();
}

async function openDataFolder(path: string, name: string, { shell, log }: NoticeParts): Promise<void> {
  const refusal = await shell.desktop.openPath(path);
  if (refusal) log.warn(`[data-transfer] failed to open ${name}`, { errorMessage: refusal });
}
