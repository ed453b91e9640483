import { isSameContext } from "@korvane/protocol";
import { useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import { setErrorReportAccount } from "../../telemetry/initRendererErrorReporting.ts";
import type { AppState } from "../state/AppState.ts";
import { scopeOf } from "../state/sessionScope.ts";
import { useAppState } from "../state/useAppStateStore.ts";

/** Keeps the signed-in person known to the page's error reports and to the main process's log. */
export function useIdentityReporting(): void {
  const profile = useAppState(useShallow(profileOf));
  useEffect(() => {
    window.authAPI.reportProfile(profile);
    if (!profile) return setErrorReportAccount(null);
    const { accountId, companyId, email, displayName } = profile;
    setErrorReportAccount({ accountId, companyId, email, name: displayName });
  }, [profile]);
}

/** Null until session and access agree on account and company. */
function profileOf({ session, access: { context } }: AppState) {
  if (!context?.authenticated || !isSameContext(context, scopeOf(session))) return null;
  const { accountId, companyId, member, account } = context;
  return { accountId, companyId, displayName: member.displayName, email: account.email, phone: account.phone };
}
