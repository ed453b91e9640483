import { BUILT_IN_SOURCE, PERSONAL_SOURCE } from "@korvane/protocol";

const PLUGIN_PREFIX = "plugin:";
const SCOPES_OF_EVERYTHING = ["all", "frontend"];

export const sourceOfPlugin = (plugin: string) => PLUGIN_PREFIX + plugin;

export const pluginOf = (source: string) =>
  source.startsWith(PLUGIN_PREFIX) ? source.slice(PLUGIN_PREFIX.length) : undefined;

export const isInScope = (source: string, scope: string) => scope === source || SCOPES_OF_EVERYTHING.includes(scope);

/** Built in, or the user's: nobody else writes there. */
export const isOwnSource = (source: unknown) => source === BUILT_IN_SOURCE || source === PERSONAL_SOURCE;

/** Every name that means nothing else is an application's code. */
export const isApplicationSource = (source: string) =>
  pluginOf(source) === undefined && ![PERSONAL_SOURCE, BUILT_IN_SOURCE, ...SCOPES_OF_EVERYTHING].includes(source);
