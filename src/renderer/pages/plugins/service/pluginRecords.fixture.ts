/*
 * Makes a sample plugin record. The given fields are spread last and so replace the defaults, and
 * `parse` throws if the result doesn't fit the schema.
 */
import { PluginRecord } from "@korvane/protocol";

export const makePlugin = (fields: Partial<PluginRecord> = {}): PluginRecord =>
  PluginRecord.parse({
    id: "lark",
    name: "lark",
    enabled: true,
    cliVersion: "1.0.0",
    cliCheckCmd: "",
    updateCheckCmd: null,
    pluginVersion: "1.0.0",
    displayName: "Lark",
    description: "Messages and documents",
    icon: "",
    author: "Korvane",
    website: "www.feishu.cn",
    ability: "",
    state: "installed",
    pluginType: "communication",
    pluginTypeName: "Communication",
    createTime: 0,
    updateTime: 0,
    skillCount: 3,
    ...fields,
  });
