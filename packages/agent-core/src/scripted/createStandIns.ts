import type { StandIns } from "../features/StandIns.ts";
import type { AgentSettings } from "../ground/surroundings/agentSettings.ts";
import { BROKEN_TEMPLATE, seedDemoBoards } from "./demo/boards.ts";
import { seedDemoMemories } from "./demo/memories.ts";
import { demoSkill } from "./demo/skills.ts";
import { seedDemoTasks } from "./demo/tasks.ts";
import { playedRemoteTools, playedServiceTools } from "./playedServiceTools.ts";
import { ScriptedModel } from "./ScriptedModel.ts";
import { signInOnPlatform } from "./signInOnPlatform.ts";

/** The only door into this folder. */
export function createStandIns(settings: AgentSettings): StandIns {
  return {
    createModel: (pause) => new ScriptedModel(pause, settings),
    tools: playedServiceTools(),
    remoteTools: playedRemoteTools(),
    signInOnPlatform,
    demo: settings.seed === "demo" ? demoData() : undefined,
  };
}

const demoData = () => ({
  boards: { templates: [BROKEN_TEMPLATE], seed: seedDemoBoards },
  skill: demoSkill(),
  seedMemories: seedDemoMemories,
  seedTasks: seedDemoTasks,
});
