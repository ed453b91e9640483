import { ifValid, nonBlankText, nonEmptyText, openRecord, PluginAutofillRuleFile, z } from "@korvane/protocol";
import { asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { ManagedBrowserPlugin, PluginDisplayName, SafeName, sharesIdentity } from "../plugins/ManagedBrowserPlugin.ts";

/** An entry of the plugin list that can't be used, with as much of its names as is fit to show. */
export interface PluginConfigurationFailure {
  inputIndex: number;
  pluginId?: string;
  displayName: string;
  version?: string;
  code: "BROWSER_PLUGIN_VERSION_UNAVAILABLE";
}

export interface PluginAutofillSetting {
  pluginId: string;
  enabled: boolean;
  credentials: { username: string; password: string } | null;
}

export interface LaunchPlugins {
  resolvedPlugins: ManagedBrowserPlugin[];
  pluginConfigurationFailures: PluginConfigurationFailure[];
  /** Where each resolved plugin stood in the service's list, by its id. */
  pluginInputIndices: Record<string, number>;
  pluginRuleFiles: PluginAutofillRuleFile[];
  /** One for each resolved plugin. */
  pluginAutofill: PluginAutofillSetting[];
}

const { shape } = ManagedBrowserPlugin.required();
const PluginEntry = openRecord({
  pluginId: shape.pluginId,
  name: shape.displayName,
  actualVersion: shape.version,
  versionId: shape.versionId,
  extensionId: shape.extensionId,
  package: openRecord({
    archiveId: shape.archiveId,
    format: z.enum(["zip", "crx", "crx3"]),
    sha256: shape.archiveSha256,
    sizeBytes: shape.archiveSizeBytes,
    downloadUrl: shape.downloadUrl,
  }),
});

const PluginCredentials = openRecord({
  status: z.literal("configured"),
  loginAccount: nonBlankText,
  loginPassword: nonEmptyText,
});

/** Of the `plugins` of a launch configuration. */
export function parseLaunchConfigPlugins(given: unknown): LaunchPlugins {
  const list = given ?? [];
  const entries = Array.isArray(list) ? list.map((entry) => asRecord(entry)) : [{}];
  const plugins: LaunchPlugins = {
    resolvedPlugins: [],
    pluginConfigurationFailures: [],
    pluginInputIndices: {},
    pluginRuleFiles: [],
    pluginAutofill: [],
  };
  const indices: [string, number][] = [];
  for (const [index, entry] of entries.entries()) {
    const plugin = sharesIdentity(entries, index) ? undefined : pluginOf(entry);
    if (!plugin) {
      plugins.pluginConfigurationFailures.push(failureOf(entry, index));
      continue;
    }
    const { pluginId } = plugin;
    const ruleFile = ruleFileOf(entry, pluginId);
    const login = ruleFile?.enabled ? ifValid(PluginCredentials, entry.credentials) : undefined;
    const credentials = login ? { username: login.loginAccount, password: login.loginPassword } : null;
    indices.push([pluginId, index]);
    plugins.resolvedPlugins.push(plugin);
    plugins.pluginAutofill.push({ pluginId, enabled: credentials !== null, credentials });
    if (ruleFile) plugins.pluginRuleFiles.push(ruleFile);
  }
  return { ...plugins, pluginInputIndices: Object.fromEntries(indices) };
}

function pluginOf(given: LooseRecord): ManagedBrowserPlugin | undefined {
  const entry = ifValid(PluginEntry, given);
  if (!entry) return undefined;
  return {
    pluginId: entry.pluginId,
    displayName: entry.name,
    version: entry.actualVersion,
    extensionId: entry.extensionId,
    downloadUrl: entry.package.downloadUrl,
    archiveSha256: entry.package.sha256,
    archiveSizeBytes: entry.package.sizeBytes,
    archiveId: entry.package.archiveId,
    versionId: entry.versionId,
  };
}

function failureOf(entry: LooseRecord, inputIndex: number): PluginConfigurationFailure {
  return {
    inputIndex,
    pluginId: ifValid(SafeName, entry.pluginId),
    displayName: ifValid(PluginDisplayName, entry.name) ?? `Plugin ${inputIndex + 1}`,
    version: ifValid(SafeName, entry.actualVersion),
    code: "BROWSER_PLUGIN_VERSION_UNAVAILABLE",
  };
}

/** Rules count for the plugin that they come with, whichever they name. Only password rules can be enabled. */
function ruleFileOf(entry: LooseRecord, pluginId: string): PluginAutofillRuleFile | undefined {
  const file = ifValid(PluginAutofillRuleFile, entry.autofillRules);
  return file && ifValid(PluginAutofillRuleFile, { ...file, pluginId });
}
