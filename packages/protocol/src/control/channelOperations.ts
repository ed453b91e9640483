/*
 * Declares the checks for a chat channel's settings and the five actions that use them. The field
 * groups `policies`, `audience`, `audiencePatch` and `channel` are spread into larger records, so
 * one edit reaches creation, patching and stored answers together. Creation fills in defaults, a
 * patch leaves omitted fields absent, and a stored record is the creation form without its secret
 * but with a connection status. `channelOperations` then pairs the params check of an action with
 * its answer check and refusal code.
 */
import {
  needsOneField,
  nonBlankText,
  openRecord,
  positiveInteger,
  strictRecord,
  taggedBy,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { ControlPaging, pageOf } from "./listParams.ts";
import { idAnswer, idParams, operation } from "./operation.ts";

export const ChannelKind = z.enum(["telegram", "feishu"]);
export type ChannelKind = z.infer<typeof ChannelKind>;
export const ChannelConnectionStatus = z.enum(["unknown", "ready", "error", "disabled"]);
export type ChannelConnectionStatus = z.infer<typeof ChannelConnectionStatus>;

const names = z.array(nonBlankText);
const renderMode = z.enum(["raw", "card", "auto"]);

/**
 * Optional with no default, so creation and patching can share it. The two lists differ: "pairing"
 * exists just for direct messages and "mention" just for groups, so `dmPolicy: "mention"` is
 * refused.
 */
const policies = {
  dmPolicy: z.enum(["allow", "deny", "open", "allowlist", "disabled", "pairing"]).optional(),
  groupPolicy: z.enum(["allow", "deny", "mention", "open", "allowlist", "disabled"]).optional(),
};
/**
 * For creation. A caller who gives a bot token alone gets three empty lists and `requireMention:
 * true` in the checked params.
 */
const audience = {
  ...policies,
  allowFrom: names.default([]),
  groupAllowFrom: names.default([]),
  allowedChatIds: names.default([]),
  requireMention: z.boolean().default(true),
};
// Without defaults: a patch that names one field must not reset the others.
const audiencePatch = {
  ...policies,
  allowFrom: names,
  groupAllowFrom: names,
  allowedChatIds: names,
  requireMention: z.boolean(),
};

export const TelegramChannelConfig = strictRecord({
  botToken: nonBlankText,
  pollIntervalMs: positiveInteger.default(1500),
  ...audience,
});
export type TelegramChannelConfig = z.infer<typeof TelegramChannelConfig>;

export const FeishuChannelConfig = strictRecord({
  appId: nonBlankText,
  appSecret: nonBlankText,
  ...audience,
  renderMode: renderMode.default("auto"),
  streaming: z.boolean().default(true),
  blockStreaming: z.boolean().default(true),
});
export type FeishuChannelConfig = z.infer<typeof FeishuChannelConfig>;

/**
 * `partial()` makes the fields optional, which lets `{}` through the record itself; the added rule
 * refuses it. A default on a field here would survive `partial()` and overwrite the stored setting
 * whenever a patch omits that field.
 */
export const TelegramChannelPatch = withRules(
  strictRecord({ botToken: nonBlankText, pollIntervalMs: positiveInteger, ...audiencePatch }).partial(),
  needsOneField("channel.update telegram patch requires at least one field"),
);
export type TelegramChannelPatch = z.infer<typeof TelegramChannelPatch>;

export const FeishuChannelPatch = withRules(
  strictRecord({
    appId: nonBlankText,
    appSecret: nonBlankText,
    ...audiencePatch,
    renderMode,
    streaming: z.boolean(),
    blockStreaming: z.boolean(),
  }).partial(),
  needsOneField("channel.update feishu patch requires at least one field"),
);
export type FeishuChannelPatch = z.infer<typeof FeishuChannelPatch>;

/**
 * Shared by creation, update and the stored record. Its `enabled` default suits the first and the
 * last; update has to replace it.
 */
const channel = { id: nonBlankText, name: nonBlankText.optional(), enabled: z.boolean().default(true) };

/** One bot's credentials and the rules for whom it answers. Never logged: it holds a secret. */
export const ChannelConfig = taggedBy("kind", [
  strictRecord({ kind: z.literal("telegram"), ...channel, telegram: TelegramChannelConfig }),
  strictRecord({ kind: z.literal("feishu"), ...channel, feishu: FeishuChannelConfig }),
]);
export type ChannelConfig = z.infer<typeof ChannelConfig>;

const storedChannel = { ...channel, connectionStatus: ChannelConnectionStatus };

/** A stored channel. The inner records are strict, so an answer that still holds the secret fails its check. */
export const ChannelRecord = taggedBy("kind", [
  openRecord({
    kind: z.literal("telegram"),
    ...storedChannel,
    telegram: TelegramChannelConfig.omit({ botToken: true }),
  }),
  openRecord({ kind: z.literal("feishu"), ...storedChannel, feishu: FeishuChannelConfig.omit({ appSecret: true }) }),
]);
export type ChannelRecord = z.infer<typeof ChannelRecord>;

/**
 * In `update`, the second `enabled` must come after the `...channel` spread to override it. With
 * the default left in place, a patch that just renames a disabled channel would carry `enabled:
 * true`. Both patches are optional there and the params have no `kind`, so the params alone can't
 * show whether a patch fits the stored channel.
 */
export const channelOperations = {
  create: operation(ChannelConfig, ChannelRecord, "INVALID_STATE"),
  get: operation(idParams, ChannelRecord, "NOT_FOUND"),
  update: operation(
    withRules(
      strictRecord({
        ...channel,
        enabled: z.boolean().optional(),
        telegram: TelegramChannelPatch.optional(),
        feishu: FeishuChannelPatch.optional(),
      }),
      needsOneField("channel.update requires at least one patch field"),
      ({ telegram, feishu }, report) => {
        // The empty path puts the issue on the params as a whole, since neither patch is wrong by
        // itself.
        if (telegram && feishu) report([], "channel.update cannot mix telegram and feishu patches");
      },
    ),
    ChannelRecord,
    "NOT_FOUND",
  ),
  delete: operation(idParams, idAnswer, "NOT_FOUND"),
  list: operation(
    ControlPaging.extend({
      keyword: nonBlankText.optional(),
      kind: ChannelKind.optional(),
      enabled: z.boolean().optional(),
      connectionStatus: ChannelConnectionStatus.optional(),
    }),
    pageOf(ChannelRecord),
  ),
};
