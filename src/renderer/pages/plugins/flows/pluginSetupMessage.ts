import { translate } from "../../../i18n/i18n.ts";
import type { ChatContentItem } from "../../../shell/slots/ChatSlots.ts";
import type { PluginFlowKind } from "../service/usePluginInstallFlowStore.ts";

/** The skills by which the agent sets plugins up. */
const SETUP_SKILLS = { lark: "feishu-cli-setup-crossplatform", dingtalk: "dingtalk-cli-setup-crossplatform" } as const;

const PROMPTS = { install: "InstallPrompt", update: "UpdatePrompt", reauthorize: "ReauthorizePrompt" } as const;

/** What the agent is asked in the user's name. Throws for a plugin that it can't set up. */
export function pluginSetupMessage(pluginName: string, kind: PluginFlowKind) {
  if (pluginName !== "lark" && pluginName !== "dingtalk") {
    throw new Error(`Unsupported plugin ${kind} flow: "${pluginName}"`);
  }
  const skillId = SETUP_SKILLS[pluginName];
  const content: ChatContentItem[] = [
    { type: "skill", skillId },
    { type: "text", value: translate(`plugins:${pluginName}${PROMPTS[kind]}`) },
  ];
  return { skillId, content };
}
