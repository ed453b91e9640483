import type { Dialogs } from "@korvane/shell";
import en from "#resources/i18n/more/en/newestSignIn.json";
import zhCN from "#resources/i18n/more/zh-CN/newestSignIn.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";

const HERE = 1;

/** Rejects when nothing can be shown. */
export async function askForNewestSignIn(
  dialogs: Dialogs,
  language: UiLanguage,
  storeName: string,
  signedInAt: number,
): Promise<"here" | "service"> {
  const t = textLookup({ en, "zh-CN": zhCN }, language);
  const time = new Intl.DateTimeFormat(language, { dateStyle: "medium", timeStyle: "short", hourCycle: "h23" }).format(
    signedInAt,
  );
  const { button } = await dialogs.message({
    type: "info",
    title: t("title", { storeName }),
    message: t("message", { storeName, time }),
    detail: t("detail"),
    buttons: [t("keepTheirs"), t("keepOurs")],
    defaultId: 0,
    cancelId: 0,
  });
  return button === HERE ? "here" : "service";
}
