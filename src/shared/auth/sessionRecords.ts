import { AppContext, type ErrorReportIdentity, nonBlankText, nonEmptyText, strictRecord, z } from "@korvane/protocol";

export const AuthExpiredReason = z.enum(["invalid-grant", "revoked", "logout"]);
export type AuthExpiredReason = z.infer<typeof AuthExpiredReason>;

export const SwitchCompanyRequest = strictRecord({ companyId: nonBlankText, force: z.boolean().optional() });
export type SwitchCompanyRequest = z.infer<typeof SwitchCompanyRequest>;

/** What the page has learnt about the signed-in member, for the log and for error reports. */
export const ReportedProfile = strictRecord({
  ...AppContext.shape,
  displayName: nonEmptyText.nullish(),
  email: nonEmptyText.nullish(),
  phone: nonEmptyText.nullish(),
});
export type ReportedProfile = z.infer<typeof ReportedProfile>;

/** The committed context while nothing is replacing it. Work keyed by it is stale once `revision` has moved on. */
export type InboxNotificationContext = AppContext & { revision: number };

export interface ErrorReportIdentityUpdate {
  generation: number;
  identity: ErrorReportIdentity | null;
}
