import { type AssistantPanelState, shownSessionId, useAssistantPanelStore } from "./useAssistantPanelStore.ts";

/** The chat that a hand-off is meant for. The user may move on before it arrives. */
export type BiChatTarget = Pick<AssistantPanelState, "selectedSessionId" | "newSessionKey">;

export function captureBiChatTarget(): BiChatTarget {
  const { selectedSessionId, newSessionKey } = useAssistantPanelStore.getState();
  return { selectedSessionId, newSessionKey };
}

export function isBiChatTargetCurrent(target: BiChatTarget): boolean {
  const shown = captureBiChatTarget();
  return shown.selectedSessionId === target.selectedSessionId && shown.newSessionKey === target.newSessionKey;
}

/** A hand-off opens a new session rather than write into a chat that the panel has never shown. */
export function shouldCreateBiChat(panel: AssistantPanelState, isAssistantVisible: boolean): boolean {
  return !isAssistantVisible && shownSessionId(panel) === null && panel.newSessionKey === 0;
}
