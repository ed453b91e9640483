import {
  matchesPluginLoginSurfaceUrl,
  matchesPluginParentOrigin,
  type PluginAutofillRuleFile,
  type PluginLoginSurface,
} from "@korvane/protocol";
import { parseUrl } from "#shared/parseUrl.ts";

/** Whether a plugin's login may stand on this page, or in a frame of it. */
export function isPluginLoginSurfacePage(url: string, ruleFiles: readonly PluginAutofillRuleFile[]): boolean {
  const address = parseUrl(url);
  if (address?.protocol !== "https:" || address.username || address.password) return false;
  const admits = (surface: PluginLoginSurface) =>
    matchesPluginLoginSurfaceUrl(surface, url) || matchesPluginParentOrigin(surface, address.origin);
  return ruleFiles.some((file) => file.enabled && file.surfaces.some(admits));
}
