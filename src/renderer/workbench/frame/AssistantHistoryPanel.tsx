import { shownSessionId, useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import { type SessionHistoryPanelProps, useRegionSlots } from "./regionSlots.ts";

/** Binds the chat's session list to what the assistant shows. */
export function AssistantHistoryPanel(props: Pick<SessionHistoryPanelProps, "visible" | "onRenameSession">) {
  const SessionHistoryPanel = useRegionSlots((slots) => slots.SessionHistoryPanel);
  const currentSessionId = useAssistantPanelStore(shownSessionId);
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

function leaveDeletedSession(sessionId: string): void {
  const panel = useAssistantPanelStore.getState();
  if (shownSessionId(panel) === sessionId) panel.startNewSession();
}
