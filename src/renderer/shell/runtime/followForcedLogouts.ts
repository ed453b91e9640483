/*
 * Turns a service's refusal of the signed-in user into one toast and one logout request to the
 * main process.
 */
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { type ForcedLogoutEvent, onForcedLogout } from "../http/forcedLogout.ts";
import type { Session } from "../state/AppState.ts";
import { getAppState } from "../state/useAppStateStore.ts";

const MESSAGE_KEYS = {
  MEMBER_NOT_FOUND: "workspaceAccessRevoked",
  ACCOUNT_SUSPENDED: "accountSuspended",
  WORKSPACE_SUSPENDED: "workspaceSuspended",
  ACCOUNT_NOT_FOUND: "accountUnavailable",
} as const;

/** Logs out when a service says so: once for each sign-in, however many requests are refused. */
export function followForcedLogouts(): () => void {
  // Compared by reference, so a new session object counts as a new sign-in. If three requests are
  // refused together, the first sets this and the other two return early.
  let endedSession: Session | null = null;
  return onForcedLogout((event) => {
    const { session } = getAppState();
    if (!session.authenticated || session === endedSession) return;
    endedSession = session;
    toast.error(forcedLogoutMessage(event));
    window.authAPI.logout().catch((error) => {
      console.warn("[AppRuntime] the forced logout failed; the next refusal tries again", error);
      // Clears the guard only if it still belongs to this session; a later sign-in may have set
      // its own meanwhile.
      if (endedSession === session) endedSession = null;
    });
  });
}

function forcedLogoutMessage({ code }: ForcedLogoutEvent) {
  const key = MESSAGE_KEYS[code];
  return { title: translate(key), description: translate(`${key}LoggingOut`) };
}
