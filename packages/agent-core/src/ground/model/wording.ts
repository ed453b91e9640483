import type { AgentUiLocale } from "@korvane/protocol";

/** Picks one of a text's two versions. The agent's texts become part of its messages, so it words them itself. */
export type Wording = (english: string, chinese: string) => string;

export const wordingFor =
  (locale: AgentUiLocale): Wording =>
  (english, chinese) =>
    locale === "en" ? english : chinese;
