import { delay } from "es-toolkit";
import { useEffect, useState } from "react";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { usePrepareSnapshot } from "../../runtime/queries/useChatSnapshot.ts";

const LONGEST_WAIT_MS = 50;

/**
 * The visit to show. The last one stays for the moment in which the next one's session is read, so that panel and
 * thread are drawn in one go.
 */
export function useReadyVisitKey({
  newSessionKey,
  sessionId,
}: Pick<ChatPanelHostProps, "newSessionKey" | "sessionId">): number {
  const prepareSnapshot = usePrepareSnapshot(useChatTransport());
  const [readyKey, setReadyKey] = useState(newSessionKey);
  const isReady = readyKey === newSessionKey;
  // A new session has nothing to read.
  if (!isReady && sessionId === null) setReadyKey(newSessionKey);

  useEffect(() => {
    if (isReady || sessionId === null) return;
    let isCurrent = true;
    void Promise.race([prepareSnapshot(sessionId), delay(LONGEST_WAIT_MS)]).then(() => {
      if (isCurrent) setReadyKey(newSessionKey);
    });
    return () => {
      isCurrent = false;
    };
  }, [isReady, newSessionKey, sessionId, prepareSnapshot]);
  return readyKey;
}
