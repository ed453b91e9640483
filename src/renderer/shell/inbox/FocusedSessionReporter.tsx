import { z } from "@korvane/protocol";
import { useEffect } from "react";
import { callAgentControl } from "../operations/callAgentControl.ts";
import { getAppState } from "../state/useAppStateStore.ts";
import { openInboxSession } from "./inboxControl.ts";

interface FocusedSessionReporterProps {
  viewerId: string;
  sessionId: string | null;
  visible: boolean;
  contextReady: boolean;
}

const REPEAT_MS = 5000;

/** For each viewer with a request on its way: what is to be sent after it. It outlives a reporter that is mounted anew. */
const outboxes = new Map<string, { waiting?: string | null }>();

/** Tells the agent which chat the user is looking at, so that its messages count as seen. */
export function FocusedSessionReporter({ viewerId, sessionId, visible, contextReady }: FocusedSessionReporterProps) {
  const focusedSessionId = visible && contextReady ? sessionId : null;
  useEffect(() => {
    if (!focusedSessionId) return;
    openInboxSession(focusedSessionId).catch((error) => {
      console.warn("[inbox] Failed to open selected session in inbox", error);
    });
    void reportFocus(viewerId, focusedSessionId);
    const timer = setInterval(() => reportFocus(viewerId, focusedSessionId), REPEAT_MS);
    return () => {
      clearInterval(timer);
      // An agent that has gone, or serves another company by now, has nothing to forget.
      if (getAppState().contextReady) void reportFocus(viewerId, null);
    };
  }, [viewerId, focusedSessionId]);
  return null;
}

/** One request at a time; of the values that come meanwhile only the last is sent. */
async function reportFocus(viewerId: string, sessionId: string | null): Promise<void> {
  const busy = outboxes.get(viewerId);
  if (busy) {
    busy.waiting = sessionId;
    return;
  }
  const outbox: { waiting?: string | null } = {};
  outboxes.set(viewerId, outbox);
  const params = { viewerId, viewerSource: "desktop", sessionId } as const;
  await callAgentControl(
    { resource: "inboxRuntime", action: "setFocusedSession", params },
    z.unknown(),
    "FocusedSession",
  ).catch((error) => console.warn("[inbox] Failed to sync inbox focused session", error));
  outboxes.delete(viewerId);
  if (outbox.waiting !== undefined) await reportFocus(viewerId, outbox.waiting);
}
