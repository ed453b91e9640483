import type { AgentUiLocale } from "@korvane/protocol";
import type { ToolRun } from "../conversation/tools/Tool.ts";

/** Picks one of a played text's two versions. The agent's own texts lie with all the others, in `resources/i18n`. */
export type InBothLanguages = (english: string, chinese: string) => string;

export const inLanguage =
  (locale: AgentUiLocale): InBothLanguages =>
  (english, chinese) =>
    locale === "en" ? english : chinese;

export const inLanguageOf = ({ store }: Pick<ToolRun, "store">) => inLanguage(store.preferences.read().uiLocale);
