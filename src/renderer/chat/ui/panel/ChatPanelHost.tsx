import { useEffect, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { ChatVisit } from "./ChatVisit.tsx";

/** The assistant's column. Every visit is mounted anew, so that nothing of an earlier one can change it. */
export function ChatPanelHost(host: ChatPanelHostProps) {
  const { newSessionKey, sessionId, visible } = host;
  const [seenSessionIds] = useState(() => new Set<string>());

  const selected = useLatest(sessionId);
  useEffect(() => {
    if (visible) trackOpening(selected.current);
  }, [visible, selected]);

  return <ChatVisit key={newSessionKey} host={host} seenSessionIds={seenSessionIds} />;
}

function trackOpening(sessionId: string | null): void {
  const restoredFromHistory = sessionId !== null;
  chatTelemetry.track({
    name: "module_opened",
    properties: {
      sessionId,
      entrySource: restoredFromHistory ? "history" : "new_session",
      openMode: restoredFromHistory ? "existing" : "new",
      restoredFromHistory,
    },
  });
}
