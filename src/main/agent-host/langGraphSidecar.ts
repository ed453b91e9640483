import type { AppContext, ErrorReportIdentityMessage } from "@korvane/protocol";
import type { Variables } from "@korvane/settings";
import type { Logger } from "#shared/logging/Logger.ts";

/** What the agent host asks of the development sidecar, a second helper that shows the agent's graph in a studio. */
export interface LangGraphSidecar {
  /** Does nothing while it runs. */
  start(): void;
  syncContext(context: AppContext | null): Promise<void>;
  syncModel(modelRef: string | null): void;
  syncErrorReportIdentity(update: Omit<ErrorReportIdentityMessage, "type">): void;
  getCurrentPid(): number | null;
  shutdown(): Promise<void>;
}

export function isSidecarEnabled(env: Variables, isPackaged: boolean): boolean {
  const channel = env.KORVANE_ENV?.trim();
  return env.KORVANE_LANGGRAPH_SIDECAR?.trim() === "1" || (isPackaged && (channel === "dev" || channel === "test"));
}

/** The sidecar isn't built yet: no process is started, and whoever enabled it is told so. */
export function createLangGraphSidecar(log: Logger): LangGraphSidecar {
  return {
    start: () => log.warn("[langgraph-sidecar] enabled, but not available in this version"),
    syncContext: async () => {},
    syncModel: () => {},
    syncErrorReportIdentity: () => {},
    getCurrentPid: () => null,
    shutdown: async () => {},
  };
}
