/*
 * Connects the registered chat to the assistant's store, the desktop dialogs, the file preview and
 * the project history. Beside it, a reporter gets the shown session and whether the user can be
 * looking at it: the window must be visible and focused, and the region itself shown.
 */
import { useState } from "react";
import { FocusedSessionReporter } from "../../shell/inbox/FocusedSessionReporter.tsx";
import { useReadyScope } from "../../shell/state/sessionScope.ts";
import { shownSessionId, useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import { useProjectHistory } from "../assistant/useProjectHistory.ts";
import { openFilePreview, showFileOpenFailure } from "../open/openFilePreview.ts";
import { useHasWindowFocus, useIsWindowVisible } from "./chrome/windowState.ts";
import { type ChatPanelHostProps, useRegionSlots } from "./regionSlots.ts";

export interface AssistantRegionProps extends Pick<ChatPanelHostProps, "visible" | "historyOpen" | "actions"> {
  /** By session id: the names given in the history. */
  sessionTitles: Record<string, string>;
}

/**
 * The names stay here, where the title is looked up; the remaining props go on to the chat as they
 * came.
 */
export function AssistantRegion({ sessionTitles, ...region }: AssistantRegionProps) {
  const ChatPanelHost = useRegionSlots((slots) => slots.ChatPanelHost);
  const panel = useAssistantPanelStore();
  // The initializer runs once, so the id stays the same for as long as the region is mounted.
  const [viewerId] = useState(() => crypto.randomUUID());
  const isWindowVisible = useIsWindowVisible();
  const hasWindowFocus = useHasWindowFocus();
  const scope = useReadyScope();
  const { history, recordUsage } = useProjectHistory(scope);
  const { dialog } = window.desktopAPI;
  // The reporter and the title go by the shown session, while the chat's sessionId is the selected
  // one.
  const shownId = shownSessionId(panel);
  return (
    <>
      <FocusedSessionReporter
        viewerId={viewerId}
        sessionId={shownId}
        visible={isWindowVisible && hasWindowFocus && region.visible}
        contextReady={scope !== null}
      />
      <ChatPanelHost
        {...region}
        newSessionKey={panel.newSessionKey}
        sessionId={panel.selectedSessionId}
        title={shownId ? sessionTitles[shownId] : undefined}
        onNewSession={panel.startNewSession}
        onSelectSession={panel.selectSession}
        onOpenFile={openFile}
        onPickFile={dialog.pickFile}
        onPickFiles={dialog.pickFiles}
        onPickDirectory={dialog.pickDirectory}
        projectHistory={history}
        onProjectUsed={recordUsage}
      />
    </>
  );
}

/**
 * Nobody awaits the opening, so its failure has to be caught and shown here.
 */
function openFile(path: string): void {
  openFilePreview({ path, openedBy: "chat" }).catch(showFileOpenFailure);
}
