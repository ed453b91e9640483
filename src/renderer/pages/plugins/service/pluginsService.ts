/*
 * Turns plugin operations into control calls to the agent, and wraps them in one observed service.
 * Most methods give `ask` an action, its parameters, the schema of the answer and a name for that
 * schema; `ask` adds the resource and sends the call. `callAgentControl` also gets
 * `toControlError`, which makes an error that keeps the agent's code, so that callers can branch
 * on it.
 */
import {
  type Check,
  type ControlActionOf,
  type ControlCall,
  type ControlParams,
  type PluginState,
  pluginOperations,
  skillOperations,
  z,
} from "@korvane/protocol";
import { callAgentControl } from "../../../shell/operations/callAgentControl.ts";
import { createObservedService } from "../../../shell/operations/observeOperation.ts";

/** The agent's refusal, with its code. */
export class ControlError extends Error {
  override readonly name = "ControlError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const { list, checkHealth, checkUpdate, getUserProfile, setUserProfile, installPreflight } = pluginOperations;

/** These report a failure at once. Queries leave that to the cache: see `pluginQueries.ts`. */
export const pluginsService = createObservedService("plugins", {
  listPlugins: () => ask("list", {}, list.answer, "PluginListResponse"),
  getPluginHealth: (name: string) => ask("checkHealth", { name }, checkHealth.answer, "PluginHealthResponse"),
  getPluginUpdate: (name: string) => ask("checkUpdate", { name }, checkUpdate.answer, "PluginUpdateResponse"),
  // Goes past `ask`, which is bound to the `plugin` resource. Skills are a resource of their own,
  // narrowed by scope: for `lark` it is `plugin:lark`.
  listPluginSkills: (name: string) =>
    callAgentControl(
      { resource: "skill", action: "list", params: { scope: `plugin:${name}` } },
      skillOperations.list.answer,
      "PluginSkillListResponse",
      toControlError,
    ),
  getPluginUserProfile: (name: string) =>
    ask("getUserProfile", { name }, getUserProfile.answer, "PluginUserProfileResponse"),
  /** Carries no profile: the agent reads it through the plugin, stores it, and answers with it. */
  setPluginUserProfile: (name: string) =>
    ask("setUserProfile", { name }, setUserProfile.answer, "PluginUserProfileSyncResponse"),
  // `z.unknown()` accepts whatever comes back, here and in `setPluginState`, so the answer tells a
  // caller nothing typed. The new state shows when the list is loaded again.
  setPluginEnabled: (name: string, enabled: boolean) =>
    ask("setEnabled", { name, enabled }, z.unknown(), "PluginEnabledResponse"),
  setPluginState: (name: string, state: PluginState) =>
    ask("state", { name, state }, z.unknown(), "PluginStateResponse"),
  installPluginPreflight: (name: string) =>
    ask("installPreflight", { name }, installPreflight.answer, "PluginInstallPreflightResponse"),
});

/**
 * `Action` ties `params` to the action, so a wrong pair doesn't compile, and `Data` follows from
 * the schema in `record`.
 */
function ask<Action extends ControlActionOf<"plugin">, Data>(
  action: Action,
  params: ControlParams<"plugin", Action>,
  record: Check<Data>,
  schemaName: string,
): Promise<Data> {
  const request: ControlCall<"plugin", Action> = { resource: "plugin", action, params };
  return callAgentControl(request, record, schemaName, toControlError);
}

function toControlError(code: string, message: string): ControlError {
  return new ControlError(code, message);
}
