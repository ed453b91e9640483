import type { Conversations } from "../conversation/turn/Conversations.ts";
import { boardsFeature } from "../features/boards/boardsFeature.ts";
import { browserFeature } from "../features/browser/browserFeature.ts";
import { channelsFeature } from "../features/channels/channelsFeature.ts";
import type { Feature } from "../features/Feature.ts";
import type { FeatureServices } from "../features/FeatureServices.ts";
import { inboxFeature } from "../features/inbox/inboxFeature.ts";
import { mcpFeature } from "../features/mcp/mcpFeature.ts";
import { memoryFeature } from "../features/memory/memoryFeature.ts";
import { pluginsFeature } from "../features/plugins/pluginsFeature.ts";
import type { StandIns } from "../features/StandIns.ts";
import { controlHandlers } from "../features/sessions/controlHandlers.ts";
import { skillsFeature } from "../features/skills/skillsFeature.ts";
import { tasksFeature } from "../features/tasks/tasksFeature.ts";
import { conversationTools } from "../features/workspace/conversationTools.ts";
import { execTool } from "../features/workspace/execTool.ts";
import { fileTools } from "../features/workspace/fileTools.ts";
import { webFetchTool } from "../features/workspace/webFetchTool.ts";

/** Everything that the agent can do, in the order in which it starts. */
export function createFeatures(
  services: FeatureServices,
  conversations: Conversations,
  standIns: StandIns | undefined,
): Feature[] {
  const { tools = [], remoteTools = [], signInOnPlatform, demo } = standIns ?? {};
  const readTemplate = standIns?.createTemplateReader(services.surroundings);
  return [
    {
      tools: [...fileTools(), execTool(), webFetchTool(), ...conversationTools(services.inbox), ...tools],
      handlers: controlHandlers(services, conversations),
    },
    inboxFeature(services, conversations),
    memoryFeature(services, demo?.seedMemories),
    skillsFeature(services, demo?.skill),
    pluginsFeature(services, conversations, signInOnPlatform),
    boardsFeature(services, demo?.boards, readTemplate),
    browserFeature(services, conversations),
    mcpFeature(services, remoteTools),
    channelsFeature(services),
    // Last, since a task that was missed runs at once and may need any of the others.
    tasksFeature(services, conversations, demo?.seedTasks),
  ];
}
