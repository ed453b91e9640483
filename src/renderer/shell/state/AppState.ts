import type { AgentTrouble } from "#shared/agent/agentStates.ts";
import { type AccessSyncState, IDLE_ACCESS } from "../access/AccessSyncState.ts";
import type { AssistantRoute, WorkspaceRoute } from "./ShellRoute.ts";

export type BootstrapError = "bootstrap-failed" | "bridge-unavailable" | "state-corrupted" | "unknown";

export interface Session {
  authenticated: boolean;
  accountId: string | null;
  companyId: string | null;
}

/** Where start-up stands. Every decision about what the window shows is a function of this record. */
export interface AppState {
  bootstrap: {
    started: boolean;
    bridgeReady: boolean;
    restoreReady: boolean;
    configReady: boolean;
    lastError: BootstrapError | null;
  };
  session: Session;
  access: AccessSyncState;
  /** The agent's process is up. */
  agentReady: boolean;
  /** The agent serves the signed-in account and company, and this window's port reaches it. */
  contextReady: boolean;
  /** Why it doesn't, once that is known to last. A notice is showing it. */
  agentTrouble: AgentTrouble | null;
  signingIn: boolean;
  agentEverReady: boolean;
  coldStartMaskDismissed: boolean;
  pendingNavigation: { workspace: WorkspaceRoute | null; assistant: AssistantRoute | null };
}

export const ANONYMOUS_SESSION: Session = { authenticated: false, accountId: null, companyId: null };

export const INITIAL_APP_STATE: AppState = {
  bootstrap: { started: false, bridgeReady: false, restoreReady: false, configReady: false, lastError: null },
  session: ANONYMOUS_SESSION,
  access: IDLE_ACCESS,
  agentReady: false,
  contextReady: false,
  agentTrouble: null,
  signingIn: false,
  agentEverReady: false,
  coldStartMaskDismissed: false,
  pendingNavigation: { workspace: null, assistant: null },
};

export function isSameSession(a: Session, b: Session): boolean {
  return a.authenticated === b.authenticated && a.accountId === b.accountId && a.companyId === b.companyId;
}
