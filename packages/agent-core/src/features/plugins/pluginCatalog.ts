import type { AgentUiLocale } from "@korvane/protocol";
import plugins from "../../../catalog/plugins.json";

/** A plugin as this release offers it. Only its name ever becomes a path, never one that somebody sent. */
export type CatalogPlugin = (typeof plugins)[number];

export const PLUGIN_CATALOG: readonly CatalogPlugin[] = plugins;

/** A text of the catalog in one language. */
export const worded = (locale: AgentUiLocale, { english, chinese }: CatalogPlugin["displayName"]) =>
  locale === "en" ? english : chinese;

/** A backup of a later release may bring a higher version than ours, and that needs no update. */
export const isOutdated = (plugin: CatalogPlugin, version: string) =>
  version.localeCompare(plugin.version, "en", { numeric: true }) < 0;
