// The price tracker is another maker's extension. It shows a box in a frame of store pages, and a plugin's login may
// stand in that box: the only login in a frame that is filled.
import { parsePageAddress } from "./parsePageAddress.ts";
import { matchesPluginLoginSurfaceUrl, matchesPluginParentOrigin } from "./pluginAutofillMatching.ts";
import type { PluginAutofillRuleFile, PluginLoginSurface } from "./pluginAutofillRules.ts";

export const PRICE_TRACKER_EXTENSION_ID = "abcfbdfoemdfadkbejbnnlmhlglkcndj";
export const PRICE_TRACKER_ORIGIN = "https://price-tracker.example";
export const PRICE_TRACKER_BOX_PATH = "/box.html";
export const PRICE_TRACKER_BOX_URL = PRICE_TRACKER_ORIGIN + PRICE_TRACKER_BOX_PATH;

/** The page that the tracker opens whenever it is loaded anew. */
export function isPriceTrackerWelcomeUrl(url: string): boolean {
  return isPage(url, `chrome-extension://${PRICE_TRACKER_EXTENSION_ID}/welcome.html`);
}

export function isPriceTrackerBoxUrl(url: string): boolean {
  return isPage(url, PRICE_TRACKER_BOX_URL);
}

/** Whether the plugin's rules admit a login in a frame at this address, which must be the box. */
export function isPriceTrackerFrameAllowed(
  pluginId: string,
  url: string,
  ruleFiles: readonly PluginAutofillRuleFile[],
): boolean {
  return isPriceTrackerBoxUrl(url) && boxSurfaces(ruleFiles, pluginId).length > 0;
}

/** Whether a page of this origin may hold the box, by the rules of that plugin or, without one, of any. */
export function isPriceTrackerParentOrigin(
  origin: string,
  ruleFiles: readonly PluginAutofillRuleFile[],
  pluginId?: string,
): boolean {
  return boxSurfaces(ruleFiles, pluginId).some((surface) => matchesPluginParentOrigin(surface, origin));
}

function boxSurfaces(ruleFiles: readonly PluginAutofillRuleFile[], pluginId?: string): PluginLoginSurface[] {
  return ruleFiles
    .filter((file) => file.enabled && file.pluginId === (pluginId ?? file.pluginId))
    .flatMap((file): PluginLoginSurface[] => file.surfaces)
    .filter((surface) => surface.frame === "iframe" && matchesPluginLoginSurfaceUrl(surface, PRICE_TRACKER_BOX_URL));
}

function isPage(url: string, page: string): boolean {
  const address = parsePageAddress(url);
  return address !== undefined && `${address.protocol}//${address.host}${address.pathname}` === page;
}
