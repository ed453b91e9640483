/*
 * Decides whether a route may be opened, and gives the reason if not. The access context is judged
 * first; after that only the target's kind and the feature flags count. The result can be
 * undefined, which is neither a yes nor a reasoned no, so callers must handle it.
 */
import type { AccessContext } from "../../shell/access/AccessContext.ts";
import { type AccessFailureReason, evaluateAccessContext } from "../../shell/access/evaluateAccessContext.ts";
import type { ShellRoute } from "../../shell/state/ShellRoute.ts";

export type AccessDenyReason = AccessFailureReason | "access-not-ready" | "permission-denied" | "feature-disabled";

export type RouteDecision = { allow: true; mode: "full" | "readonly" } | { allow: false; reason: AccessDenyReason };

const ALL_FEATURES = {
  assistantEnabled: true,
  assistantHistoryEnabled: true,
  notificationsEnabled: true,
  capabilityEnabled: true,
};
export type ShellFeatureFlags = typeof ALL_FEATURES;

/** Nothing for boards and ERP pages: they carry an address, and no link may choose one. */
export function checkRouteAccess(
  { target }: ShellRoute,
  context: AccessContext,
  flags: ShellFeatureFlags = ALL_FEATURES,
): RouteDecision | undefined {
  const access = evaluateAccessContext(context);
  // Comes before the switch, so a failed context gives its own reason for boards and ERP pages as
  // well.
  if (!access.ok) return { allow: false, reason: access.reason };
  switch (target.kind) {
    case "analysis-board":
    case "erp":
      return undefined;
    case "skills":
    case "plugins":
      return allowIf(flags.capabilityEnabled);
    case "notifications":
      return allowIf(flags.notificationsEnabled);
    case "new-session":
      return allowIf(flags.assistantEnabled);
    case "conversation":
      // Needs both flags: with the history off, a new session can still be opened but an existing
      // conversation can't.
      return allowIf(flags.assistantEnabled && flags.assistantHistoryEnabled);
    // Kinds without a case of their own, such as `settings` or `starred`, depend on no flag.
    default:
      return allowIf(true);
  }
}

function allowIf(isEnabled: boolean): RouteDecision {
  return isEnabled ? { allow: true, mode: "full" } : { allow: false, reason: "feature-disabled" };
}
