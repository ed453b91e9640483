import type { ComponentType } from "react";
import type { WorkspaceTarget } from "../state/ShellRoute.ts";

export interface WorkbenchSlots {
  /** Opens the routes that were stashed while the workbench wasn't ready. */
  PendingNavigationReplay: ComponentType;
  shellNavigator: {
    isValidDeepLink(url: string): boolean;
    openEntry(entry: { source: "deeplink"; url: string }): unknown;
  };
  openWorkspaceTarget(target: WorkspaceTarget, options?: { reuse: "navigate" }): unknown;
  /** Resolves once the stored tabs are back. */
  countRestoredTabs(): Promise<number>;
  /** Saves the changes that still wait for their time. Never rejects. */
  flushTabs(): Promise<void>;
  useAssistantPanelStore: { getState(): AssistantPanel };
}

export interface AssistantPanel {
  selectedSessionId: string | null;
  resolvedNewSessionId: string | null;
  pendingAnalysisSessionKey: string | null;
  pendingInput: unknown;
  getAnalysisSessionId(analysisKey: string): string | null;
  markPendingAnalysisSession(analysisKey: string): void;
  resetForNewContext(): void;
}
