import { create } from "zustand";
import { writeIn } from "./writeIn.ts";

/** What an opener leaves for the composer. Its members are the chat's business: the store never looks inside. */
export type PendingAssistantInput = object;

export interface AssistantPanelState {
  /** Null while a new session is shown. */
  selectedSessionId: string | null;
  /** Numbers the visits. The chat hands it back with what it learns, so that late answers of an earlier one are dropped. */
  newSessionKey: number;
  /** The id that the agent gave to the new session of this visit. */
  resolvedNewSessionId: string | null;
  newSessionSubmitted: boolean;
  /** The session that was created for each analysis context. */
  analysisSessionIds: Record<string, string>;
  /** The analysis context whose new session waits for its id. */
  pendingAnalysisSessionKey: string | null;
  pendingInput: PendingAssistantInput | null;
}

/** With neither `newSession` nor `sessionId`, the input goes to the chat that is shown. */
export interface OpenWithInputRequest {
  sessionId?: string;
  newSession?: boolean;
  pendingInput?: PendingAssistantInput | null;
  analysisSessionKey?: string;
}

interface AssistantPanelStore extends AssistantPanelState {
  selectSession(sessionId: string): void;
  startNewSession(): void;
  markNewSessionSubmitted(visitKey: number): void;
  syncResolvedSessionId(sessionId: string, visitKey?: number): void;
  getAnalysisSessionId(analysisKey: string): string | null;
  markPendingAnalysisSession(analysisKey: string): void;
  consumePendingInput(): PendingAssistantInput | null;
  openWithInput(request: OpenWithInputRequest): void;
  resetForNewContext(): void;
}

/** Which chat the assistant shows, and what input it is to take over. It outlives the frame. */
export const useAssistantPanelStore = create<AssistantPanelStore>((set, get) => {
  const nextVisit = (selectedSessionId: string | null) => ({
    selectedSessionId,
    newSessionKey: get().newSessionKey + 1,
    resolvedNewSessionId: null,
    newSessionSubmitted: false,
  });

  return {
    selectedSessionId: null,
    newSessionKey: 0,
    resolvedNewSessionId: null,
    newSessionSubmitted: false,
    analysisSessionIds: {},
    pendingAnalysisSessionKey: null,
    pendingInput: null,

    selectSession(sessionId) {
      if (shownSessionId(get()) !== sessionId) set(nextVisit(sessionId));
      writeIn("chat");
    },
    startNewSession() {
      const isUntouched = shownSessionId(get()) === null && !get().newSessionSubmitted;
      if (!isUntouched) set({ ...nextVisit(null), pendingAnalysisSessionKey: null });
      writeIn("chat");
    },
    markNewSessionSubmitted(visitKey) {
      if (visitKey === get().newSessionKey && get().selectedSessionId === null) set({ newSessionSubmitted: true });
    },
    syncResolvedSessionId(sessionId, visitKey = get().newSessionKey) {
      const { newSessionKey, analysisSessionIds, pendingAnalysisSessionKey: analysisKey } = get();
      if (visitKey !== newSessionKey) return;
      set({
        resolvedNewSessionId: sessionId,
        pendingAnalysisSessionKey: null,
        ...(analysisKey !== null && { analysisSessionIds: { ...analysisSessionIds, [analysisKey]: sessionId } }),
      });
    },
    getAnalysisSessionId: (analysisKey) => get().analysisSessionIds[analysisKey] ?? null,
    markPendingAnalysisSession: (analysisKey) => set({ pendingAnalysisSessionKey: analysisKey }),
    consumePendingInput() {
      const { pendingInput } = get();
      if (pendingInput) set({ pendingInput: null });
      return pendingInput;
    },
    openWithInput({ sessionId, newSession, pendingInput = null, analysisSessionKey }) {
      if (newSession) set({ ...nextVisit(null), pendingAnalysisSessionKey: analysisSessionKey ?? null, pendingInput });
      else if (sessionId) set({ ...nextVisit(sessionId), pendingInput });
      else set({ pendingInput });
    },
    resetForNewContext: () =>
      set({ ...nextVisit(null), analysisSessionIds: {}, pendingAnalysisSessionKey: null, pendingInput: null }),
  };
});

/** Null for a new session that has no id yet. */
export function shownSessionId({ selectedSessionId, resolvedNewSessionId }: AssistantPanelState): string | null {
  return selectedSessionId ?? resolvedNewSessionId;
}
