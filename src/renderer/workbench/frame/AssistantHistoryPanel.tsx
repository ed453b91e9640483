/*
 * Draws the registered session list with the session the assistant shows, and sends new and select
 * choices straight to the assistant's store. Deleting a session also closes its plan tabs and may
 * move the chat on.
 */
import { shownSessionId, useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import type { PagePayloads } from "../registry/pagePayloads.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { type SessionHistoryPanelProps, useRegionSlots } from "./regionSlots.ts";

/** Binds the chat's session list to what the assistant shows. */
export function AssistantHistoryPanel(props: Pick<SessionHistoryPanelProps, "visible" | "onRenameSession">) {
  const SessionHistoryPanel = useRegionSlots((slots) => slots.SessionHistoryPanel);
  const currentSessionId = useAssistantPanelStore(shownSessionId);
  // Read without subscribing, so that of this store only a change of the shown session redraws the
  // list.
  const { startNewSession, selectSession } = useAssistantPanelStore.getState();
  return (
    <SessionHistoryPanel
      {...props}
      currentSessionId={currentSessionId}
      onNewSession={startNewSession}
      onSelectSession={selectSession}
      onDeleteSession={leaveDeletedSession}
    />
  );
}

/** Its plan has gone with it, and nobody may go on writing there. */
function leaveDeletedSession(sessionId: string): void {
  const { tabs, closeTab } = workspaceTabs();
  for (const { id, kind, payload } of tabs) {
    if (kind === "plan" && (payload as PagePayloads["plan"]).sessionId === sessionId) closeTab(id);
  }
  const panel = useAssistantPanelStore.getState();
  // Deleting a session that isn't shown leaves the chat alone: with "a" shown, removing "b"
  // changes nothing here.
  if (shownSessionId(panel) === sessionId) panel.openWithInput({ newSession: true });
}
