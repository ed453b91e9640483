import { useEffect } from "react";
import { useChatTransport } from "../../chat/runtime/ChatProvider.tsx";
import { useResolvedChatRuntime } from "../../chat/runtime/useResolvedChatRuntime.ts";
import type { WorkspacePageProps } from "../../workbench/registry/workspacePageProps.ts";
import { ToolPanelView } from "./ToolPanelView.tsx";

/** The replay tab: what the tools of one session were asked, and what came back. */
export function ToolPanelHost({ sessionId, focusToolCallId, focusRequestId }: WorkspacePageProps<"tool-panel">) {
  const transport = useChatTransport();
  const { events } = useResolvedChatRuntime({ sessionId });
  // Without the session's title, which is made of what the user wrote.
  useEffect(
    () => console.info("[ToolPanelHost] mounted", { sessionId, focusToolCallId }),
    [sessionId, focusToolCallId],
  );
  return (
    <ToolPanelView
      key={sessionId}
      transport={transport}
      events={events}
      sessionId={sessionId}
      focusToolCallId={focusToolCallId}
      focusRequestId={focusRequestId}
    />
  );
}
