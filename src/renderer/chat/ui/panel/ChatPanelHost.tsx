import { Activity, memo, useEffect, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { ChatVisit } from "./ChatVisit.tsx";
import { usePressedVisit } from "./usePressedVisit.ts";
import { useReadyVisit } from "./useReadyVisit.ts";

/** While the next visit is made ready, the last one stays as it was. */
const SteadyVisit = memo(ChatVisit, (_, { host, visitKey }) => host.newSessionKey !== visitKey);

/** The assistant's column. Every visit is mounted anew, so that nothing of an earlier one can change it. */
export function ChatPanelHost(host: ChatPanelHostProps) {
  const { sessionId, visible } = host;
  const shown = useReadyVisit(host);
  const pressed = usePressedVisit(shown.newSessionKey);
  const [seenSessionIds] = useState(() => new Set<string>());

  const selected = useLatest(sessionId);
  useEffect(() => {
    if (visible) trackOpening(selected.current);
  }, [visible, selected]);

  // A hidden visit is only drawn. Its effects begin when it is shown, in place of the last one.
  return [shown, ...(pressed ? [pressed] : [])].map((visit) => (
    <Activity key={`${visit.newSessionKey}:${visit.sessionId}`} mode={visit === shown ? "visible" : "hidden"}>
      <SteadyVisit
        visitKey={visit.newSessionKey}
        host={visit === shown ? host : { ...host, ...visit }}
        seenSessionIds={seenSessionIds}
      />
    </Activity>
  ));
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
