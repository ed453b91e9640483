import { AppContext, type ErrorReportIdentity, nonBlankText, nonEmptyText, strictRecord } from "@korvane/protocol";
import * as z from "zod";

export const AuthExpiredReason = z.enum(["invalid-grant", "revoked", "logout"]);
export type AuthExpiredReason = z.infer<typeof AuthExpiredReason>;

export const SwitchCompanyRequest = strictRecord({ companyId: nonBlankText, force: z.boolean().optional() });
export type SwitchCompanyRequest = z.infer<typeof SwitchCompanyRequest>;

/** What the page has learnt about the signed-in member, for the log and for error reports. */
export const ProfileReport = strictRecord({
  ...AppContext.shape,
  displayName: nonEmptyText.nullish(),
  email: nonEmptyText.nullish(),
  phone: nonEmptyText.nullish(),
});
export type ProfileReport = z.infer<typeof ProfileReport>;

/** The committed context while nothing is replacing it. Work keyed by it is stale once `revision` has moved on. */
export type NotificationContext = AppContext & { revision: number };

export interface ErrorReportIdentityUpdate {
  generation: number;
  identity: ErrorReportIdentity | null;
}
