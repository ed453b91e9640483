import { nonEmptyText, nonNegativeInteger, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { KORVANE_BROWSER_EXTENSION_ID } from "./browserExtension.ts";
import { PluginAutofillRuleFiles } from "./pluginAutofillRules.ts";

export const PluginAutofillField = z.enum(["username", "password"]);
export type PluginAutofillField = z.infer<typeof PluginAutofillField>;

/** Good for one request. */
export const PluginAutofillNonce = z.string().min(16).max(128);

/** The launch that a grant belongs to. */
export const PluginAutofillScope = strictRecord({
  companyId: nonEmptyText,
  storeId: nonEmptyText,
  launchId: nonEmptyText,
  authGeneration: nonNegativeInteger,
});
export type PluginAutofillScope = z.infer<typeof PluginAutofillScope>;

const expiresAt = z.number().positive();

/** What the extension's worker needs to call the browser server's autofill routes. */
export const PluginAutofillBootstrap = strictRecord({
  scope: PluginAutofillScope,
  bearerToken: z.string().min(43).max(128),
  expiresAt,
  browserServerPort: z.int().min(1).max(65_535),
  ruleFiles: PluginAutofillRuleFiles.optional(),
});
export type PluginAutofillBootstrap = z.infer<typeof PluginAutofillBootstrap>;

/** What a content script may know of the grant: not its token. */
export const PluginAutofillGrantUpdate = strictRecord({
  scope: PluginAutofillScope,
  expiresAt,
  ruleFiles: PluginAutofillRuleFiles,
});
export type PluginAutofillGrantUpdate = z.infer<typeof PluginAutofillGrantUpdate>;

export const PluginAutofillFillIntent = strictRecord({ pluginId: nonEmptyText, field: PluginAutofillField });
export type PluginAutofillFillIntent = z.infer<typeof PluginAutofillFillIntent>;

/** The frame that asks. A tab's top frame has the id 0. */
export const PluginAutofillSender = strictRecord({
  extensionId: z.literal(KORVANE_BROWSER_EXTENSION_ID),
  tabId: nonNegativeInteger,
  frameId: nonNegativeInteger,
  documentId: nonEmptyText,
  origin: z.url(),
});
export type PluginAutofillSender = z.infer<typeof PluginAutofillSender>;

/** The body of a request for a fill, and of one for a summary. */
export const PluginAutofillFillRequest = PluginAutofillFillIntent.extend({
  launchId: nonEmptyText,
  authGeneration: nonNegativeInteger,
  nonce: PluginAutofillNonce,
  sender: PluginAutofillSender,
});
export type PluginAutofillFillRequest = z.infer<typeof PluginAutofillFillRequest>;

const refusals = [
  strictRecord({
    status: z.literal("denied"),
    reason: z.enum([
      "INVALID_REQUEST",
      "INSTANCE_UNAVAILABLE",
      "ORIGIN_MISMATCH",
      "REPLAYED_REQUEST",
      "DOCUMENT_MISMATCH",
    ]),
  }),
  strictRecord({ status: z.literal("unsupported"), reason: z.literal("RULE_UNREVIEWED") }),
  strictRecord({
    status: z.literal("manual"),
    reason: z.enum(["CREDENTIAL_UNAVAILABLE", "PAGE_UNREVIEWED", "FIELD_NOT_FOCUSED", "FILL_UNAVAILABLE"]),
  }),
] as const;

export const PluginAutofillResult = taggedBy("status", [strictRecord({ status: z.literal("filled") }), ...refusals]);
export type PluginAutofillResult = z.infer<typeof PluginAutofillResult>;

/** Which account would be filled in. */
export const PluginAutofillSummaryResult = taggedBy("status", [
  strictRecord({
    status: z.literal("available"),
    pluginId: nonEmptyText,
    displayName: nonEmptyText,
    account: nonEmptyText,
  }),
  ...refusals,
]);
export type PluginAutofillSummaryResult = z.infer<typeof PluginAutofillSummaryResult>;
