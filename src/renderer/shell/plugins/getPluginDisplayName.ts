/*
 * Gives two plugins their translated names and puts every other id in title case.
 */
import { toTitleCase } from "#shared/toTitleCase.ts";
import { translate } from "../../i18n/i18n.ts";

export function getPluginDisplayName(pluginId: string): string {
  return pluginId === "lark" || pluginId === "dingtalk" ? translate(`plugins:${pluginId}Name`) : toTitleCase(pluginId);
}
