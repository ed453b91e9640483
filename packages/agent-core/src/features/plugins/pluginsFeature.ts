/*
 * Builds one `Plugin` for each catalog offer and shares them between the setup tool that the model
 * calls, the control handlers and a listener for ended turns. Since all three work on the same
 * objects, a change made in a chat is what the handlers see.
 */
import { requestedSkillsOf } from "../../conversation/requests/userMessages.ts";
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import type { SignInOnPlatform } from "./Authorization.ts";
import { Plugin } from "./Plugin.ts";
import { PluginSetup } from "./PluginSetup.ts";
import { PLUGIN_CATALOG } from "./pluginCatalog.ts";
import { pluginHandlers } from "./pluginHandlers.ts";
import { pluginSetupTool } from "./pluginSetupTool.ts";

export function pluginsFeature(
  services: FeatureServices,
  conversations: Conversations,
  signIn?: SignInOnPlatform,
): Feature {
  const plugins = PLUGIN_CATALOG.map((offer) => new Plugin(offer, services));
  const pluginNamed = (name: string) => {
    const plugin = plugins.find(({ offer }) => offer.name === name);
    if (!plugin) throw new ControlRefusal("NOT_FOUND", `Unknown plugin: ${name}`);
    return plugin;
  };
  return {
    tools: [pluginSetupTool(pluginNamed, signIn)],
    handlers: { plugin: pluginHandlers(pluginNamed, services) },
    start() {
      // Runs at each start, whether or not a crash came before, so a plugin must be able to take
      // this in whatever state it was left.
      for (const plugin of plugins) plugin.happen("agent has crashed");
      // Only from now on: a turn that a crash cut off leaves a failure behind, unlike one that was stopped.
      conversations.onDidEndTurn(({ logicalTurnId, userMessageId, status }) => {
        // A turn without a user message yields no skills, but `abandon` is still called for each
        // plugin, and decides there with the skills and the completion.
        const request = userMessageId ? services.store.messages.find(userMessageId) : undefined;
        const skills = request ? requestedSkillsOf(request).map(({ skillId }) => skillId) : [];
        for (const plugin of plugins) new PluginSetup(plugin, logicalTurnId).abandon(skills, status === "completed");
      });
    },
  };
}
