import type { TurnServices } from "../conversation/turn/TurnServices.ts";
import type { Boards } from "./boards/Boards.ts";
import type { Inbox } from "./inbox/Inbox.ts";
import type { Memories } from "./memory/Memories.ts";
import type { SkillShelf } from "./skills/SkillShelf.ts";

/** The conversation's services, with the whole of the four that features share with it and with each other. */
export interface FeatureServices extends TurnServices {
  boards: Boards;
  inbox: Inbox;
  memories: Memories;
  skills: SkillShelf;
}
