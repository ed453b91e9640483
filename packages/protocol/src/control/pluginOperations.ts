/*
 * Describes plugins as the control plane lists them, and the actions on a single plugin. Apart
 * from the list, every action finds its plugin by name and may refuse with NOT_FOUND; those that
 * deal with user profiles or the install preflight may also refuse with INVALID_STATE. Answers are
 * looser than params, most visibly in the plugin's state.
 */
import { nonEmptyText, nonNegativeInteger, openRecord, strictRecord, taggedBy, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { noParams, operation } from "./operation.ts";

/**
 * Binding only for the params of the `state` action; a record read back may hold another text.
 */
export const PluginState = z.enum([
  "not_installed",
  "installing",
  "pending_auth",
  "installed",
  "install_failed",
  "updating",
  "updated",
  "update_failed",
]);
export type PluginState = z.infer<typeof PluginState>;

/**
 * A field with a default may be missing from the input and is filled in: without `isPublish` and
 * `sortOrder`, a record reads as 1 and 0. Fields without one, such as `skillCount`, fail the
 * record when they are missing.
 */
export const PluginRecord = openRecord({
  id: nonEmptyText,
  name: nonEmptyText,
  enabled: z.boolean(),
  cliName: textOrNull.default(null),
  cliVersion: z.string(),
  cliCheckCmd: z.string(),
  updateCheckCmd: textOrNull,
  pluginVersion: z.string(),
  displayName: nonEmptyText,
  description: z.string(),
  icon: z.string(),
  author: z.string(),
  website: z.string(),
  ability: z.string(),
  /** Meant to be a `PluginState`, but an unknown one must not cost the whole list. */
  state: nonEmptyText,
  pluginType: nonEmptyText,
  pluginTypeName: z.string(),
  cliDescription: z.string().default(""),
  /** 0: listed, but not yet offered. */
  isPublish: z.int().default(1),
  createTime: z.number(),
  updateTime: z.number(),
  skillCount: nonNegativeInteger,
  sortOrder: z.int().default(0),
  tokenExpiresAt: z.number().nullable().default(null),
  refreshExpiresAt: z.number().nullable().default(null),
});
export type PluginRecord = z.infer<typeof PluginRecord>;

const optionalText = z.string().optional();

export const PluginHealthResponse = openRecord({
  healthy: z.boolean(),
  cliOk: z.boolean(),
  skillsOk: z.boolean(),
  version: optionalText,
  error: optionalText,
});
export type PluginHealthResponse = z.infer<typeof PluginHealthResponse>;

/**
 * `supported` is the only field that must be there. An absent `upToDate` is therefore not the same
 * as false, and a reader has to tell the two apart.
 */
export const PluginUpdateResponse = openRecord({
  supported: z.boolean(),
  upToDate: z.boolean().optional(),
  currentVersion: optionalText,
  latestVersion: optionalText,
  changelog: optionalText,
  error: optionalText,
});
export type PluginUpdateResponse = z.infer<typeof PluginUpdateResponse>;

export const PluginUserProfileResponse = openRecord({ userName: z.string(), email: z.string(), avatarUrl: z.string() });
export type PluginUserProfileResponse = z.infer<typeof PluginUserProfileResponse>;
/**
 * The three profile fields and the name beside them, so code that reads a plain profile can read
 * this too.
 */
export const PluginUserProfileSyncResponse = PluginUserProfileResponse.extend({ name: nonEmptyText });
export type PluginUserProfileSyncResponse = z.infer<typeof PluginUserProfileSyncResponse>;

/**
 * `outcome` selects the shape. The first two outcomes share one shape because both must bring a
 * profile; "requires_agent_chat" doesn't declare one, so narrow on `outcome` before reading
 * `profile`.
 */
export const PluginInstallPreflightResponse = taggedBy("outcome", [
  openRecord({ outcome: z.enum(["reuse_account_skill", "migrate_legacy_skill"]), profile: PluginUserProfileResponse }),
  openRecord({ outcome: z.literal("requires_agent_chat") }),
]);
export type PluginInstallPreflightResponse = z.infer<typeof PluginInstallPreflightResponse>;

/**
 * The anchors make the pattern cover the whole name: "my-plugin2" passes, while "2plugin",
 * "My-plugin" and an empty name fail.
 */
const plugin = strictRecord({ name: z.string().regex(/^[a-z][a-z0-9-]*$/, "name must be kebab-case lowercase") });

/**
 * `list` answers with a bare array, not a page. An array fails as a whole when one record in it
 * fails, so a stricter field in `PluginRecord` can cost the caller every plugin.
 */
export const pluginOperations = {
  list: operation(noParams, z.array(PluginRecord)),
  setEnabled: operation(plugin.extend({ enabled: z.boolean() }), PluginRecord, "NOT_FOUND"),
  checkHealth: operation(plugin, PluginHealthResponse, "NOT_FOUND"),
  checkUpdate: operation(plugin, PluginUpdateResponse, "NOT_FOUND"),
  state: operation(plugin.extend({ state: PluginState }), PluginRecord, "NOT_FOUND"),
  getUserProfile: operation(plugin, PluginUserProfileResponse, "NOT_FOUND", "INVALID_STATE"),
  // Carries no profile: the agent reads it through the plugin, and answers with what it stored.
  setUserProfile: operation(plugin, PluginUserProfileSyncResponse, "NOT_FOUND", "INVALID_STATE"),
  installPreflight: operation(plugin, PluginInstallPreflightResponse, "NOT_FOUND", "INVALID_STATE"),
};
