/*
 * Draws a switch that follows skill.enabled and holds no state of its own: a flip is passed to
 * onSwitch with the wanted value. The label names what the flip would do, not the present state.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Switch } from "../../ui-kit/controls/Switch.tsx";
import type { SkillItem } from "./model/SkillItem.ts";
import type { SwitchSkill } from "./service/useSwitchSkill.ts";

interface SkillSwitchProps {
  skill: Pick<SkillItem, "name" | "title" | "controlSource" | "enabled">;
  onSwitch: SwitchSkill;
}

export function SkillSwitch({ skill, onSwitch }: SkillSwitchProps) {
  const { t } = useTranslation("skills");
  return (
    <Switch
      aria-label={t(skill.enabled ? "disableSkill" : "enableSkill", { title: skill.title })}
      checked={skill.enabled}
      onChange={(enabled) => onSwitch(skill, enabled)}
    />
  );
}
