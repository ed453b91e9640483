import type { AgentUiLocale } from "@korvane/protocol";
import scheduleEn from "../../../../../resources/i18n/en/schedule.json";
import skillsEn from "../../../../../resources/i18n/en/skills.json";
import agentEn from "../../../../../resources/i18n/more/en/agent.json";
import agentZh from "../../../../../resources/i18n/more/zh-CN/agent.json";
import scheduleZh from "../../../../../resources/i18n/zh-CN/schedule.json";
import skillsZh from "../../../../../resources/i18n/zh-CN/skills.json";

const english = { ...agentEn, schedule: scheduleEn, skillLibrary: skillsEn };
const chinese = { ...agentZh, schedule: scheduleZh, skillLibrary: skillsZh };

type Texts = typeof english;

/** "GROUP.NAME" */
export type TextKey = { [Group in keyof Texts]: `${Group}.${TextsOf<Group>}` }[keyof Texts];

export type TextsOf<Group extends keyof Texts> = BaseKey<keyof Texts[Group] & string>;

/** Of the forms for one and for many, only the second is said. */
type BaseKey<Key> = Key extends `${infer Base}_${"one" | "other"}` ? Base : Key;

/** One of the agent's texts for people. They become part of its messages, so it words them itself. */
export type Wording = (key: TextKey, values?: Record<string, string | number>) => string;

export const wordingFor =
  (locale: AgentUiLocale): Wording =>
  (key, values = {}) => {
    const groups: Record<string, Record<string, string>> = locale === "en" ? english : chinese;
    const [group = "", name = ""] = key.split(".");
    const text = groups[group]?.[name] ?? groups[group]?.[`${name}_other`] ?? key;
    return text.replace(/\{\{(\w+)\}\}/g, (placeholder, value: string) => String(values[value] ?? placeholder));
  };
