import type { Tool } from "../conversation/tools/Tool.ts";
import type { TurnModel } from "../ground/model/TurnModel.ts";
import type { CompanyStore } from "../ground/store/CompanyStore.ts";
import type { Surroundings } from "../ground/surroundings/Surroundings.ts";
import type { BoardsDemo } from "./boards/boardsFeature.ts";
import type { contentOf } from "./boards/templateCatalog.ts";
import type { SeedMemories } from "./memory/memoryFeature.ts";
import type { SignInOnPlatform } from "./plugins/Authorization.ts";
import type { SkillShelf } from "./skills/SkillShelf.ts";
import type { OfferedSkill } from "./skills/sync/SkillOffer.ts";
import type { SeedTasks } from "./tasks/tasksFeature.ts";

/** All that is canned. It is handed in at the top, or not at all, and each feature gets only its share. */
export interface StandIns {
  createModel(pause: Surroundings["pause"]): TurnModel;
  /** Of outside services that aren't connected. */
  tools: Tool[];
  /** Likewise, but reached through `tool_action`. */
  remoteTools: Tool[];
  signInOnPlatform: SignInOnPlatform;
  /** Here skills and plugins fail to be installed when a test has ordered it. */
  createSkillShelf(surroundings: Surroundings, store: CompanyStore): SkillShelf;
  /** Likewise for board templates. */
  createTemplateReader(surroundings: Surroundings): typeof contentOf;
  /** Only when demo data are asked for. */
  demo?: { boards: BoardsDemo; skill: OfferedSkill; seedMemories: SeedMemories; seedTasks: SeedTasks };
}
