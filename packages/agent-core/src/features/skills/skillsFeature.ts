/*
 * Wires skill synchronisation and the skill control handlers into one feature. The skill tool and
 * the handlers both work on the services' shared skills, while one sync object fills in what is
 * shipped, what the demo adds and what the member's applications offer. A requested sync is
 * refused until the first token arrives, and that token also sets the first sync going. Handlers
 * report refusals as control errors, with most texts in the user's interface language.
 */
import { ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { PersonalSkills } from "./PersonalSkills.ts";
import type { Skill } from "./SkillShelf.ts";
import { WHOLE_SOURCE } from "./SkillTable.ts";
import { skillFileTree } from "./skillFileTree.ts";
import { skillTool } from "./skillTool.ts";
import { shippedSkills } from "./sync/builtInSkills.ts";
import type { OfferedSkill } from "./sync/SkillOffer.ts";
import { SkillSync } from "./sync/SkillSync.ts";

export function skillsFeature(services: FeatureServices, demoSkill?: OfferedSkill): Feature {
  const { skills, surroundings } = services;
  // The list is a function, so the shipped folder is looked at anew whenever the sync asks for the
  // built-in offer, and a changed folder needs no restart.
  const sync = new SkillSync(services, () => [
    ...(skills.shippedFolder ? shippedSkills(skills.shippedFolder) : []),
    ...(demoSkill ? [demoSkill] : []),
  ]);
  let hasToken = false;
  return {
    tools: [skillTool(skills)],
    handlers: {
      skill: { ...skillHandlers(services), getAccess: () => sync.access() },
      skillSync: {
        sync(params) {
          if (!hasToken) throw new ControlRefusal("NOT_ALLOWED", "Nobody is signed in");
          // A request takes several shapes, so each key is tested before it is read. With neither
          // key the target is everything; with an application code alone it is that application's
          // skills.
          const source = "appCode" in params ? params.appCode : undefined;
          return { started: sync.start({ source, skillCode: "skillCode" in params ? params.skillCode : undefined }) };
        },
        getStatus: () => sync.statuses(),
        cancel: () => ({ cancelled: sync.cancel() }),
      },
    },
    onFirstToken() {
      hasToken = true;
      sync.startFirst().catch(surroundings.reportDefect);
    },
  };
}

function skillHandlers({ skills, store }: FeatureServices): ResourceHandlers<"skill"> {
  // Read for each message, so a changed language setting applies to the next refusal.
  const wording = () => wordingFor(store.preferences.read().uiLocale);
  const personal = () => new PersonalSkills(skills, wording());

  function requireSkill(name: string, scope: string, skillPath?: string): Skill {
    // Without a path the skill is compared with its own path, which lets every one of that name
    // through, and the first wins.
    const skill = skills.named(name, scope).find((known) => known.skillPath === (skillPath ?? known.skillPath));
    if (skill) return skill;
    throw new ControlRefusal("NOT_FOUND", wording()("skills.unknown", { name }));
  }

  return {
    list: ({ scope, query = "", queryMode }) =>
      skills.list(scope).filter(({ name, description }) => {
        const searched = queryMode === "full" ? `${name} ${description}` : name;
        return searched.toLowerCase().includes(query.toLowerCase());
      }),
    get({ name, scope }) {
      const skill = requireSkill(name, scope);
      return { ...skill, fileTree: skillFileTree(skill) };
    },
    // The path only picks among the known skills: nothing is read from where it points.
    create: ({ source, name, skillPath, targetName }) =>
      personal().copy(requireSkill(name, source, skillPath), targetName),
    rename: ({ oldName, newName }) => personal().rename(oldName, newName),
    delete({ name }) {
      personal().delete(name);
      return { name };
    },
    setEnabled({ name, source: scope, enabled }) {
      const { source } = requireSkill(name, scope);
      // Only switching on is refused while the whole source is off; switching a single skill off
      // still goes through.
      if (enabled && skills.table.isOff(source, WHOLE_SOURCE)) {
        throw new ControlRefusal("INVALID_STATE", wording()("skills.enablePluginFirst"));
      }
      skills.table.setEnabled(source, name, enabled);
      return { name, enabled };
    },
  };
}
