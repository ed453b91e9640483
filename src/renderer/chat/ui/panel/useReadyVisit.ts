import { useQueryClient } from "@tanstack/react-query";
import { delay } from "es-toolkit";
import { useEffect, useState } from "react";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { hasSnapshot, usePrepareSnapshot } from "../../runtime/queries/useChatSnapshot.ts";

/** What tells one visit from another. The session is the one it begins with: a new one gets its own later. */
export type VisitPlace = Pick<ChatPanelHostProps, "newSessionKey" | "sessionId">;

const LONGEST_WAIT_MS = 50;

/**
 * The visit to show. The last one stays for the moment in which the next one's session is read, so that panel and
 * thread are drawn in one go.
 */
export function useReadyVisit({ newSessionKey, sessionId }: VisitPlace): VisitPlace {
  const queryClient = useQueryClient();
  const prepareSnapshot = usePrepareSnapshot(useChatTransport());
  const [ready, setReady] = useState<VisitPlace>({ newSessionKey, sessionId });
  const isReady = ready.newSessionKey === newSessionKey;
  // A new session has nothing to read, and one that was pressed before it was clicked has mostly been read by now.
  if (!isReady && (sessionId === null || hasSnapshot(queryClient, sessionId))) setReady({ newSessionKey, sessionId });

  useEffect(() => {
    if (isReady || sessionId === null) return;
    let isCurrent = true;
    void Promise.race([prepareSnapshot(sessionId), delay(LONGEST_WAIT_MS)]).then(() => {
      if (isCurrent) setReady({ newSessionKey, sessionId });
    });
    return () => {
      isCurrent = false;
    };
  }, [isReady, newSessionKey, sessionId, prepareSnapshot]);
  return ready;
}
