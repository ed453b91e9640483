// The bodies that the extension posts to the browser server.

import { anyFields, keepingRecord, nonEmptyText, nonNegativeNumber, openRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";

/** No request is refused for it: what isn't text counts as absent. */
const lenientText = z.string().optional().catch(undefined);
const lenientFlag = z.boolean().optional().catch(undefined);

export const RuntimePage = openRecord({ storeId: nonEmptyText, pageId: nonEmptyText });
export type RuntimePage = z.infer<typeof RuntimePage>;

export const NativeTabsSnapshot = openRecord({
  storeId: nonEmptyText,
  tabs: z.array(
    openRecord({
      tabId: z.int(),
      index: z.int(),
      title: z.string(),
      url: z.string(),
      favicon: textOrNull,
      active: z.boolean(),
      pageId: nonEmptyText,
    }),
  ),
});
export type NativeTabsSnapshot = z.infer<typeof NativeTabsSnapshot>;

export const OpenInKorvaneRequest = openRecord({
  sessionId: lenientText,
  newSession: lenientFlag,
  openToolReplay: lenientFlag,
  toolCallId: lenientText,
  sessionTitle: lenientText,
}).partial();
export type OpenInKorvaneRequest = z.infer<typeof OpenInKorvaneRequest>;

export const OpenPlanRequest = openRecord({
  sessionId: z.string(),
  sourceMessageId: z.string(),
  planTitle: z.string(),
});
export type OpenPlanRequest = z.infer<typeof OpenPlanRequest>;

export const PasskeyPreparationRequest = RuntimePage.extend({
  selectedCredentialId: nonEmptyText.optional(),
  userName: nonEmptyText.optional(),
  rpId: nonEmptyText.optional(),
});
export type PasskeyPreparationRequest = z.infer<typeof PasskeyPreparationRequest>;

export const PasskeyPersistenceRequest = RuntimePage.extend({
  rpId: nonEmptyText,
  credentialId: nonEmptyText,
  loginAccount: nonEmptyText,
});
export type PasskeyPersistenceRequest = z.infer<typeof PasskeyPersistenceRequest>;

export const PasskeyLoginCandidatesRequest = RuntimePage.extend({
  rpId: nonEmptyText,
  allowedCredentialIds: z.array(nonEmptyText),
});
export type PasskeyLoginCandidatesRequest = z.infer<typeof PasskeyLoginCandidatesRequest>;

export const PasskeyDebugLine = RuntimePage.extend({
  message: z.string().startsWith("[Quorell Passkey]"),
  details: anyFields,
});

export const UsageSummaryReport = keepingRecord({
  storeId: nonEmptyText,
  pageId: lenientText,
  activeMs: z.number().positive(),
  startedAt: nonEmptyText,
  endedAt: nonEmptyText,
});
export type UsageSummaryReport = z.infer<typeof UsageSummaryReport>;

export const DownloadReport = keepingRecord({
  storeId: nonEmptyText,
  id: z.int(),
  url: z.string(),
  filename: z.string(),
  state: z.enum(["in_progress", "complete", "interrupted"]),
  error: lenientText,
});
export type DownloadReport = z.infer<typeof DownloadReport>;

export const ExtensionDiagnosticsReport = openRecord({ storeId: z.string(), downloadsApiAvailable: z.boolean() });

export const MessageSentReport = keepingRecord({
  storeId: lenientText,
  sessionId: nonEmptyText,
  hasAttachment: z.boolean(),
  hasReference: z.boolean(),
  referenceTypes: z.array(z.unknown()),
  inputLength: nonNegativeNumber,
  pageRefCount: nonNegativeNumber,
});
export type MessageSentReport = z.infer<typeof MessageSentReport>;

export const TabsSharedReport = keepingRecord({ storeId: lenientText, pageRefCount: nonNegativeNumber });
export type TabsSharedReport = z.infer<typeof TabsSharedReport>;

export const AskKorvaneReport = keepingRecord({ storeId: lenientText, inputLength: nonNegativeNumber });
export type AskKorvaneReport = z.infer<typeof AskKorvaneReport>;

export const TranslationReport = keepingRecord({
  storeId: lenientText,
  sourceLang: nonEmptyText,
  targetLang: nonEmptyText,
  inputLength: nonNegativeNumber,
});
export type TranslationReport = z.infer<typeof TranslationReport>;

export const ChannelConsoleReport = openRecord({ storeId: nonEmptyText, url: nonEmptyText });
