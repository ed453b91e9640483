import plugins from "../../../catalog/plugins.json";
import type { Wording } from "../../ground/model/wording.ts";

/** A plugin as this release offers it. Only its name ever becomes a path, never one that somebody sent. */
export type CatalogPlugin = (typeof plugins)[number];

export const PLUGIN_CATALOG: readonly CatalogPlugin[] = plugins;

export const worded = (say: Wording, { english, chinese }: CatalogPlugin["displayName"]) => say(english, chinese);

/** A backup of a later release may bring a higher version than ours, and that needs no update. */
export const isOutdated = (plugin: CatalogPlugin, version: string) =>
  version.localeCompare(plugin.version, "en", { numeric: true }) < 0;
