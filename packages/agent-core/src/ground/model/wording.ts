import type { AgentUiLocale } from "@korvane/protocol";
import skillsEn from "../../../../../resources/i18n/en/skills.json";
import agentEn from "../../../../../resources/i18n/more/en/agent.json";
import agentZh from "../../../../../resources/i18n/more/zh-CN/agent.json";
import skillsZh from "../../../../../resources/i18n/zh-CN/skills.json";

const english = { ...agentEn, skillLibrary: skillsEn };
const chinese = { ...agentZh, skillLibrary: skillsZh };

type Texts = typeof english;

/** "GROUP.NAME" */
export type TextKey = { [Group in keyof Texts]: `${Group}.${TextsOf<Group>}` }[keyof Texts];

export type TextsOf<Group extends keyof Texts> = keyof Texts[Group] & string;

/** One of the agent's texts for people. They become part of its messages, so it words them itself. */
export type Wording = (key: TextKey, values?: Record<string, string | number>) => string;

export const wordingFor =
  (locale: AgentUiLocale): Wording =>
  (key, values = {}) => {
    const groups: Record<string, Record<string, string>> = locale === "en" ? english : chinese;
    const [group = "", name = ""] = key.split(".");
    const text = groups[group]?.[name] ?? key;
    return text.replace(/\{\{(\w+)\}\}/g, (placeholder, value: string) => String(values[value] ?? placeholder));
  };
