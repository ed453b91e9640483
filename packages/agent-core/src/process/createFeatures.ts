import type { Conversations } from "../conversation/turn/Conversations.ts";
import type { TurnServices } from "../conversation/turn/Run.ts";
import { boardsFeature } from "../features/boards/boardsFeature.ts";
import { browserFeature } from "../features/browser/browserFeature.ts";
import { channelsFeature } from "../features/channels/channelsFeature.ts";
import type { Feature } from "../features/Feature.ts";
import { inboxFeature } from "../features/inbox/inboxFeature.ts";
import { mcpFeature } from "../features/mcp/mcpFeature.ts";
import { memoryFeature } from "../features/memory/memoryFeature.ts";
import { pluginsFeature } from "../features/plugins/pluginsFeature.ts";
import { controlHandlers } from "../features/sessions/controlHandlers.ts";
import { skillsFeature } from "../features/skills/skillsFeature.ts";
import { tasksFeature } from "../features/tasks/tasksFeature.ts";
import { conversationTools } from "../features/workspace/conversationTools.ts";
import { execTool } from "../features/workspace/execTool.ts";
import { fileTools } from "../features/workspace/fileTools.ts";
import { webFetchTool } from "../features/workspace/webFetchTool.ts";
import { playedRemoteTools, playedServiceTools } from "../scripted/playedServiceTools.ts";

/** Everything that the agent can do, in the order in which it starts. */
export function createFeatures(services: TurnServices, conversations: Conversations): Feature[] {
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
