import type { InboxEventType, MemoryItem, PickedSkill } from "@korvane/protocol";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import type { LoadedSkill, ModelSkills } from "../../ground/model/TurnModel.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { SessionStreams } from "../chat/SessionStreams.ts";
import type { Tool } from "../tools/Tool.ts";
import type { ModelQueue } from "./ModelQueue.ts";

/** What a conversation works with. Of the features it knows only what it asks of them here. */
export interface TurnServices extends ContextServices {
  streams: SessionStreams;
  modelQueue: ModelQueue;
  tools: Tool[];
  boards: { isOwn(url: string): boolean };
  inbox: TurnInbox;
  memories: { recall(requests: string[]): MemoryItem[] };
  skills: {
    forModel(picked: PickedSkill[], loaded?: LoadedSkill[]): ModelSkills;
    located<Pick extends PickedSkill>(picked: Pick[]): Pick[];
    areOwn(picked: PickedSkill[]): boolean;
  };
}

/** Tells the user what happens in sessions that they aren't looking at. */
interface TurnInbox {
  setFocus(viewerId: string, sessionId: string | null): void;
  raise(session: Session, eventType: InboxEventType, description: string, title?: string): void;
  closeWaitings(sessionId: string): void;
  closeAllOf(sessionId: string): void;
}
