import { useCallback } from "react";
import { create } from "zustand";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { usePrepareSnapshot } from "../../runtime/queries/useChatSnapshot.ts";
import type { VisitPlace } from "./useReadyVisit.ts";

const usePressedVisitStore = create<{ visit: VisitPlace | null }>(() => ({ visit: null }));

/** The visit that begins if the press on a session's row becomes a click. The panel draws it in advance, unseen. */
export function usePressedVisit(newSessionKey: number): VisitPlace | null {
  const visit = usePressedVisitStore((state) => state.visit);
  return visit?.newSessionKey === newSessionKey + 1 ? visit : null;
}

/** For the press on a session's row: people hold a button down for longer than it takes to read and draw a session. */
export function usePrepareVisit(): (sessionId: string) => Promise<void> {
  const prepareSnapshot = usePrepareSnapshot(useChatTransport());
  return useCallback(
    async (sessionId) => {
      const visit = { newSessionKey: useAssistantPanelStore.getState().newSessionKey + 1, sessionId };
      const isHeldDown = untilReleased(() => {
        if (usePressedVisitStore.getState().visit === visit) usePressedVisitStore.setState({ visit: null });
      });
      await prepareSnapshot(sessionId);
      if (isHeldDown()) usePressedVisitStore.setState({ visit });
    },
    [prepareSnapshot],
  );
}

/** `onRelease` is called behind the click, if it becomes one. */
function untilReleased(onRelease: () => void): () => boolean {
  const release = new AbortController();
  const { signal } = release;
  const end = () => {
    release.abort();
    setTimeout(onRelease);
  };
  for (const type of ["pointerup", "pointercancel"]) addEventListener(type, end, { signal });
  return () => !signal.aborted;
}
