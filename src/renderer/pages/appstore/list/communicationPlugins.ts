/*
 * Merges the agent's plugin records with a few built-in ones and returns the communication plugins
 * in display order.
 */
import type { PluginRecord } from "@korvane/protocol";
import { sortBy, uniqBy } from "es-toolkit";

/** Announced even where the agent doesn't know of them yet. Their texts aren't translated. */
const BUILTIN_CLI_PLUGINS = [
  builtinCliPlugin(
    "lark",
    "飞书 CLI",
    "连接飞书，Korvane 化身你的飞书分身——消息、文档、日程全权代理，办公协同无需再亲力。",
    1,
  ),
  builtinCliPlugin("wecom", "企业微信 CLI", "连接企业微信，Korvane 帮你处理企业消息与任务流。", 2),
  builtinCliPlugin(
    "dingtalk",
    "钉钉 CLI",
    "连接钉钉，Korvane 帮你处理企业消息与任务流转，中国职场协同不再亲力亲为。",
    3,
  ),
];

/** The agent's word about a plugin replaces ours. */
export function listCommunicationPlugins(known: readonly PluginRecord[]): PluginRecord[] {
  // The agent's records have to come first, since uniqBy keeps the first record of each name.
  // Filtering before that means a record of another type can't push out a built-in one of the same
  // name.
  const communication = [...known, ...BUILTIN_CLI_PLUGINS].filter(({ pluginType }) => pluginType === "communication");
  // Equal sort orders keep their place, the agent's records before ours. If the agent gives
  // "dingtalk" the order -1, the result is dingtalk, lark (1), wecom (2).
  return sortBy(
    uniqBy(communication, ({ name }) => name),
    ["sortOrder"],
  );
}

/**
 * Has to stay a function declaration: the constant above calls it while the module loads, before
 * this line is reached.
 */
function builtinCliPlugin(name: string, displayName: string, description: string, sortOrder: number): PluginRecord {
  return {
    id: name,
    name,
    displayName,
    description,
    sortOrder,
    enabled: false,
    isPublish: 0,
    cliName: null,
    updateCheckCmd: null,
    cliVersion: "",
    cliCheckCmd: "",
    cliDescription: "",
    pluginVersion: "",
    icon: "",
    author: "",
    website: "",
    ability: "",
    state: "not_installed",
    pluginType: "communication",
    pluginTypeName: "",
    createTime: 0,
    updateTime: 0,
    skillCount: 0,
    tokenExpiresAt: null,
    refreshExpiresAt: null,
  };
}
