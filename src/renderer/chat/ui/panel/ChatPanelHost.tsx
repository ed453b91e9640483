import { memo, useEffect, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { ChatVisit } from "./ChatVisit.tsx";
import { useReadyVisitKey } from "./useReadyVisitKey.ts";

/** While the next visit is made ready, the last one stays as it was. */
const SteadyVisit = memo(ChatVisit, (_, { host, visitKey }) => host.newSessionKey !== visitKey);

/** The assistant's column. Every visit is mounted anew, so that nothing of an earlier one can change it. */
export function ChatPanelHost(host: ChatPanelHostProps) {
  const { sessionId, visible } = host;
  const visitKey = useReadyVisitKey(host);
  const [seenSessionIds] = useState(() => new Set<string>());

  const selected = useLatest(sessionId);
  useEffect(() => {
    if (visible) trackOpening(selected.current);
  }, [visible, selected]);

  return <SteadyVisit key={visitKey} visitKey={visitKey} host={host} seenSessionIds={seenSessionIds} />;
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
