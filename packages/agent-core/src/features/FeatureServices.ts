import type { TurnServices } from "../conversation/turn/TurnServices.ts";
import type { Inbox } from "./inbox/Inbox.ts";
import type { Memories } from "./memory/Memories.ts";
import type { SkillShelf } from "./skills/SkillShelf.ts";

/** The conversation's services, with the whole of the three that features share with it and with each other. */
export interface FeatureServices extends TurnServices {
  inbox: Inbox;
  memories: Memories;
  skills: SkillShelf;
}
