/*
 * Answers the pages' requests about plugins, mostly by asking the plugin's script and combining
 * its answer with the stored standing. A script that fails makes the record, health and update
 * answers poorer but doesn't reject them, while the profile requests turn it into a refusal.
 * `state` and `setEnabled` write first and then answer with the new record. Opening a profile or a
 * preflight can also move the plugin's state, through `syncProfile` and `PluginSetup`.
 */
import type {
  PluginHealthResponse,
  PluginInstallPreflightResponse,
  PluginRecord,
  PluginUpdateResponse,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import type { Plugin } from "./Plugin.ts";
import { PluginSetup } from "./PluginSetup.ts";
import { isOutdated, PLUGIN_CATALOG, worded } from "./pluginCatalog.ts";

export function pluginHandlers(
  pluginNamed: (name: string) => Plugin,
  services: ContextServices,
): ResourceHandlers<"plugin"> {
  // Once the company is closed, whatever the handler rejected with is replaced by this one
  // refusal; before that the error passes unchanged.
  const withPlugin = <Answer>(name: string, handle: (plugin: Plugin) => Promise<Answer>) =>
    handle(pluginNamed(name)).catch((error) => {
      // The store was closed while the script ran, which is no bug.
      throw services.life.aborted ? new ControlRefusal("INVALID_STATE", "The company is no longer open") : error;
    });
  return {
    // One rejection would fail the whole list, which is why `recordOf` catches a script that
    // doesn't answer.
    list: () => Promise.all(PLUGIN_CATALOG.map(({ name }) => withPlugin(name, recordOf))),
    state({ name, state }) {
      // Also ends an open setup, since `happen` clears it. For "not_installed" the folder is
      // removed before the record is made, so `cliVersion` is then empty and `pluginVersion` shows
      // the catalog's.
      pluginNamed(name).happen("page sets state", { state });
      return withPlugin(name, recordOf);
    },
    setEnabled({ name, enabled }) {
      // Stored whatever the state is, but the skills go on only while the plugin is installed.
      pluginNamed(name).change({ enabled });
      return withPlugin(name, recordOf);
    },
    checkHealth: ({ name }) => withPlugin(name, healthOf),
    checkUpdate: ({ name }) => withPlugin(name, updateOf),
    getUserProfile: ({ name }) => withPlugin(name, profileOf),
    setUserProfile: ({ name }) => withPlugin(name, syncProfile),
    installPreflight: ({ name }) => withPlugin(name, (plugin) => preflight(plugin, services)),
  };
}

async function recordOf(plugin: Plugin): Promise<PluginRecord> {
  // A plugin without a working script is still listed; its health says what is wrong.
  const cliVersion = await plugin.cli.version().catch(() => "");
  // Read after the script has answered, so the record shows the standing as it is now and not as
  // it was when the request came.
  const { offer, say, locale, standing, displayName } = plugin;
  const { name, website, sortOrder } = offer;
  return {
    id: name,
    name,
    displayName,
    website,
    sortOrder,
    description: worded(locale, offer.description),
    icon: "",
    author: "Korvane",
    ability: "",
    pluginType: "communication",
    pluginTypeName: say("plugins.communication"),
    isPublish: 1,
    pluginVersion: cliVersion || offer.version,
    skillCount: offer.skills.length,
    cliName: `${displayName} CLI`,
    cliDescription: worded(locale, offer.cliDescription),
    cliVersion,
    cliCheckCmd: "node cli.mjs health",
    updateCheckCmd: "node cli.mjs version",
    state: standing.state,
    enabled: standing.enabled,
    createTime: standing.installedAt,
    updateTime: standing.installedAt,
    tokenExpiresAt: standing.authorizedUntil,
    refreshExpiresAt: null,
  };
}

const healthOf = (plugin: Plugin): Promise<PluginHealthResponse> =>
  plugin.examine().then(
    ({ version, hasItsSkills, isAuthorized }) => {
      // Missing skills are reported before a missing authorization. `isAuthorized` is the script's
      // answer here, not the stored date. If both are in order `error` is false, and the spread
      // below adds no key.
      const error = !hasItsSkills ? "Some of the plugin's skills are missing" : !isAuthorized && invalidity(plugin);
      return { healthy: !error, cliOk: true, skillsOk: hasItsSkills, version, ...(error && { error }) };
    },
    ({ message }: Error) => ({ healthy: false, cliOk: false, skillsOk: false, error: message }),
  );

const updateOf = ({ cli, offer }: Plugin): Promise<PluginUpdateResponse> =>
  cli.version().then(
    (currentVersion) => {
      // With 1.10.0 installed and 1.2.0 on offer, the numeric comparison finds nothing outdated,
      // and `latestVersion` repeats 1.10.0 instead of naming a lower one.
      const upToDate = !isOutdated(offer, currentVersion);
      return { supported: true, upToDate, currentVersion, latestVersion: upToDate ? currentVersion : offer.version };
    },
    ({ message }: Error) => ({ supported: true, latestVersion: offer.version, error: message }),
  );

async function profileOf(plugin: Plugin) {
  // A script that fails is refused with its own message; one that answers without a valid
  // authorization gets the words of `invalidity`.
  const authorization = await plugin.cli.authorization().catch(refuse);
  if (!authorization) throw new ControlRefusal("INVALID_STATE", invalidity(plugin));
  return authorization.profile;
}

/** The plugin's page asks this each time it opens, so it is here that an authorization is found to have run out. */
async function syncProfile(plugin: Plugin) {
  // Taken before the wait, to be compared with the standing after it. Each read parses a new
  // object, hence `isEqual` and not `===`.
  const before = plugin.standing;
  const authorization = await plugin.cli.authorization().catch(refuse);
  // While a setup is under way, or if anything happened meanwhile, the answer must not move the plugin.
  const isAtRest = plugin.isInstalled && before.state !== "updating" && isEqual(before, plugin.standing);
  if (!authorization) {
    // This uninstalls the plugin, files included. Only a null answer leads here: a script that
    // didn't answer was refused above and leaves the plugin alone.
    if (isAtRest) plugin.happen("authorization is lost");
    throw new ControlRefusal("INVALID_STATE", invalidity(plugin));
  }
  // The script's expiry may differ from the stored one, so both the standing and the account's
  // shared copy are renewed.
  if (isAtRest) plugin.remember(authorization);
  return { name: plugin.offer.name, ...authorization.profile };
}

async function preflight(plugin: Plugin, { surroundings }: ContextServices): Promise<PluginInstallPreflightResponse> {
  const authorization = plugin.accountProfiles.ofAnotherCompany(surroundings.now());
  // Nothing has been written up to here, so the chat starts from an untouched state.
  if (!authorization) return { outcome: "requires_agent_chat" };
  // No chat takes part, so a new id stands for the turn and ties the setup's steps together. If a
  // step fails while the setup is still its own, the state has moved on before the page gets the
  // refusal.
  await new PluginSetup(plugin, surroundings.newId()).adopt(authorization).catch(refuse);
  return { outcome: "reuse_account_skill", profile: authorization.profile };
}

/** The pages look for these words, and then leave the warning to the event. */
const invalidity = ({ offer }: Plugin) => `${offer.displayName.english} authorization invalid`;

/**
 * The return type `never` lets `.catch(refuse)` keep the type of the awaited answer.
 */
function refuse({ message }: Error): never {
  throw new ControlRefusal("INVALID_STATE", message);
}
