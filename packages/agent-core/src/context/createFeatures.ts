/*
 * Puts together the list of features from one set of turn services. The basic tools and the
 * control handlers form the first entry in place, and the others come from a function of their
 * own. Features that work with the running conversations are handed those too, and the MCP feature
 * gets the played remote tools.
 */
import { boardsFeature } from "../boards/boardsFeature.ts";
import { browserFeature } from "../browser/browserFeature.ts";
import { channelsFeature } from "../channels/channelsFeature.ts";
import { controlHandlers } from "../control/controlHandlers.ts";
import { inboxFeature } from "../inbox/inboxFeature.ts";
import { mcpFeature } from "../mcp/mcpFeature.ts";
import { memoryFeature } from "../memory/memoryFeature.ts";
import { pluginsFeature } from "../plugins/pluginsFeature.ts";
import { playedRemoteTools, playedServiceTools } from "../scripted/playedServiceTools.ts";
import { skillsFeature } from "../skills/skillsFeature.ts";
import { tasksFeature } from "../tasks/tasksFeature.ts";
import { conversationTools } from "../tools/conversationTools.ts";
import { execTool } from "../tools/execTool.ts";
import { fileTools } from "../tools/fileTools.ts";
import { webFetchTool } from "../tools/webFetchTool.ts";
import type { Conversations } from "../turn/Conversations.ts";
import type { TurnServices } from "../turn/Run.ts";
import type { Feature } from "./Feature.ts";

/** Everything that the agent can do, in the order in which it starts. */
export function createFeatures(services: TurnServices, conversations: Conversations): Feature[] {
  // The functions run from top to bottom while the array is built, so an error in one leaves no
  // list at all. An entry may lack both tools and handlers, as the one for boards does.
  return [
    {
      tools: [...fileTools(), execTool(), webFetchTool(), ...conversationTools(), ...playedServiceTools()],
      handlers: controlHandlers(services, conversations),
    },
    inboxFeature(services, conversations),
    memoryFeature(services),
    skillsFeature(services),
    pluginsFeature(services, conversations),
    boardsFeature(services),
    browserFeature(services),
    mcpFeature(services, playedRemoteTools()),
    channelsFeature(services),
    // Last, since a task that was missed runs at once and may need any of the others.
    tasksFeature(services, conversations),
  ];
}
