/*
 * Puts ordered faults in front of skill, plugin and template installs. Each path first asks
 * `PlayedFaults` whether a fault is due under the item's code or name: the skill shelf then
 * throws, whereas the template reader returns an empty list. Without a fault, the call goes on
 * unchanged to the real implementation.
 */
import { contentOf } from "../features/boards/templateCatalog.ts";
import { type PluginSkill, SkillShelf } from "../features/skills/SkillShelf.ts";
import type { OfferedSkill } from "../features/skills/sync/SkillOffer.ts";
import type { CompanyStore } from "../ground/store/CompanyStore.ts";
import type { PlayedFaults } from "../ground/surroundings/PlayedFaults.ts";
import { inLanguage } from "./inBothLanguages.ts";

/** Refuses a skill, or a plugin's skills, once for each fault that was ordered for it. */
export class UnreliableSkillShelf extends SkillShelf {
  constructor(
    runtimeRoot: string | undefined,
    private readonly store: CompanyStore,
    private readonly faults: PlayedFaults,
  ) {
    super(runtimeRoot, store);
  }

  override putSynced(source: string, skill: OfferedSkill): void {
    if (this.faults.takeForInstall("skill", skill.code)) throw new Error("its package is damaged");
    super.putSynced(source, skill);
  }

  override putPluginSkills(plugin: string, skills: PluginSkill[]): void {
    // Checked before the call to `super`, so a refused plugin has none of its skills put on the
    // shelf by this call.
    if (this.faults.takeForInstall("plugin", plugin)) {
      // Read at the moment of failure, so the message follows the language then set.
      const say = inLanguage(this.store.preferences.read().uiLocale);
      throw new Error(say("The plugin's files could not be written.", "插件文件写入失败。"));
    }
    super.putPluginSkills(plugin, skills);
  }
}

/** A template for which a fault was ordered is found empty once. */
export const unreliableTemplateReader =
  (faults: PlayedFaults): typeof contentOf =>
  (template, locale) =>
    faults.takeForInstall("template", template.code) ? [] : contentOf(template, locale);
