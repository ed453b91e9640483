import type { AccessContext } from "./AccessContext.ts";

export type AccessFailureReason =
  "unauthenticated" | "invalid-context" | "account-inactive" | "member-inactive" | "company-inactive";

/** Whether the context lets the user work at all. */
export function evaluateAccessContext(
  context: AccessContext,
): { ok: true } | { ok: false; reason: AccessFailureReason } {
  if (!context.authenticated) return { ok: false, reason: "unauthenticated" };
  if (!context.accountId || !context.companyId || !context.memberId) return { ok: false, reason: "invalid-context" };
  if (context.account.status !== "active") return { ok: false, reason: "account-inactive" };
  if (context.member.status !== "active") return { ok: false, reason: "member-inactive" };
  if (context.company.status !== "active") return { ok: false, reason: "company-inactive" };
  return { ok: true };
}
