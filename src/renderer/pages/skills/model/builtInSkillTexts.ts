import { BUILT_IN_SOURCE } from "@korvane/protocol";
import en from "#resources/i18n/more/en/builtInSkills.json";
import zhCN from "#resources/i18n/more/zh-CN/builtInSkills.json";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { currentLanguage } from "../../../i18n/i18n.ts";

interface SkillTexts {
  title: string;
  description: string;
}

const TEXTS: Record<UiLanguage, Partial<Record<string, SkillTexts>>> = { en, "zh-CN": zhCN };

/** What people read of a skill that comes with Korvane. The model reads its SKILL.md, which is in English. */
export function builtInSkillTexts(name: string, source: string): SkillTexts | undefined {
  return source === BUILT_IN_SOURCE ? TEXTS[currentLanguage()][name] : undefined;
}
