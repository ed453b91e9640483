import type { StandIns } from "../features/StandIns.ts";
import type { AgentSettings } from "../ground/surroundings/agentSettings.ts";
import { BROKEN_TEMPLATE, seedDemoBoards } from "./demo/boards.ts";
import { seedDemoMemories } from "./demo/memories.ts";
import { demoSkill } from "./demo/skills.ts";
import { seedDemoTasks } from "./demo/tasks.ts";
import { playedRemoteTools, playedServiceTools } from "./playedServiceTools.ts";
import { ScriptedModel } from "./ScriptedModel.ts";
import { signInOnPlatform } from "./signInOnPlatform.ts";
import { UnreliableSkillShelf, unreliableTemplateReader } from "./unreliableInstalls.ts";

/** The only door into this folder. */
export function createStandIns(settings: AgentSettings): StandIns {
  const demo = settings.seed === "demo" ? demoData() : undefined;
  return {
    createModel: (pause) => new ScriptedModel(pause, settings),
    tools: playedServiceTools(),
    remoteTools: playedRemoteTools(),
    signInOnPlatform,
    createSkillShelf({ faults }, store) {
      // Only its first sync fails: a failed source would keep every built-in skill out of the library's reach.
      if (demo && store.isNew) faults.order({ skill: demo.skill.code, fail: true });
      return new UnreliableSkillShelf(settings.runtimeRoot, store, faults);
    },
    createTemplateReader: ({ faults }) => unreliableTemplateReader(faults),
    demo,
  };
}

const demoData = () => ({
  boards: { templates: [BROKEN_TEMPLATE], seed: seedDemoBoards },
  skill: demoSkill(),
  seedMemories: seedDemoMemories,
  seedTasks: seedDemoTasks,
});
